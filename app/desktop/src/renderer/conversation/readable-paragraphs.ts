/** From this length on, prose without a break is hard to read in one piece. */
const MIN_LENGTH = 220
const MIN_SENTENCES = 3
const SENTENCES_PER_PARAGRAPH = 2
const FULL_PARAGRAPH_LENGTH = 120

/** Lists, code, traces and addresses are no prose: every character of theirs counts. */
const STRUCTURE = /[\n`]|:\/\/|^(?:#{1,6}|[-*+]|\d+\.|>)\s|^\|/
const SENTENCE_END = /[。！？!?]/
/** No ASCII full stop: it also stands in numbers and file names. Other ASCII marks end a sentence only before a blank,
 * which belongs to it. They are tried from the first one alone: broken encodings give thousands in a row. */
const SENTENCE = /.+?(?:[。！？][。！？!?]*[”’"）】〕》」』]?|(?<![!?])[!?]+[”’"）】〕》」』]?(?=\s)|$)\s*/g

/** A text as it is shown: long ones that go on without a break get paragraphs of a few sentences. */
export function normalizeMarkdownForDisplay(content: string): string {
  const text = content.trim()
  if (!shouldAutoParagraph(text)) return text
  const sentences = splitReadableSentences(text)
  return sentences.length < MIN_SENTENCES ? text : paragraphsOf(sentences).join('\n\n')
}

const shouldAutoParagraph = (text: string): boolean =>
  text.length >= MIN_LENGTH && !STRUCTURE.test(text) && SENTENCE_END.test(text)

/** Together they are the text. */
const splitReadableSentences = (text: string): string[] => text.match(SENTENCE) ?? [text]

/** Cut in two they would show their asterisks. */
const isInBoldWords = (text: string) => text.split('**').length % 2 === 0

function paragraphsOf(sentences: string[]): string[] {
  const paragraphs: string[] = []
  let paragraph: string[] = []
  for (const sentence of sentences) {
    paragraph.push(sentence)
    const text = paragraph.join('')
    if (paragraph.length < SENTENCES_PER_PARAGRAPH && text.length < FULL_PARAGRAPH_LENGTH) continue
    if (isInBoldWords(text)) continue
    paragraphs.push(text.trimEnd())
    paragraph = []
  }
  return paragraph.length ? [...paragraphs, paragraph.join('')] : paragraphs
}
