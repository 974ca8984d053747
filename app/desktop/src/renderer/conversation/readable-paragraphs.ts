/** From this length on, a text without any structure is hard to read in one piece. */
const MIN_LENGTH = 220
const MIN_SENTENCES = 3
const SENTENCES_PER_PARAGRAPH = 2
const FULL_PARAGRAPH_LENGTH = 120

const BLANK_LINE = /\n\s*\n/
const STRUCTURE = /```|^\s{0,3}(#{1,6}|[-*+]|\d+\.|>)\s|^\s*\|/m
/** No ASCII full stop: it also stands in numbers, file names and addresses. */
const SENTENCE_END = /[。！？!?]/
const SENTENCE = /[^。！？!?]+(?:[。！？!?]+[”’"）】〕》」』]?)?/g

/** A text as it is shown: long ones that go on without a break get paragraphs of a few sentences. */
export function normalizeMarkdownForDisplay(content: string): string {
  const text = content.trim()
  if (!shouldAutoParagraph(text)) return text
  const sentences = splitReadableSentences(text)
  return sentences.length < MIN_SENTENCES ? text : paragraphsOf(sentences).join('\n\n')
}

export const shouldAutoParagraph = (text: string): boolean =>
  text.length >= MIN_LENGTH && !BLANK_LINE.test(text) && !STRUCTURE.test(text) && SENTENCE_END.test(text)

export function splitReadableSentences(text: string): string[] {
  const line = text.replace(/\s+/g, ' ')
  const sentences = line.match(SENTENCE) ?? [line]
  return sentences.map((sentence) => sentence.trim()).filter(Boolean)
}

function paragraphsOf(sentences: string[]): string[] {
  const paragraphs: string[] = []
  let paragraph: string[] = []
  for (const sentence of sentences) {
    paragraph.push(sentence)
    const text = paragraph.join('')
    if (paragraph.length < SENTENCES_PER_PARAGRAPH && text.length < FULL_PARAGRAPH_LENGTH) continue
    paragraphs.push(text)
    paragraph = []
  }
  return paragraph.length ? [...paragraphs, paragraph.join('')] : paragraphs
}
