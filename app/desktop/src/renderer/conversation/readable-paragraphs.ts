/** Minimum length of a text that is split into paragraphs. Longer prose without a line break is hard to read. */
const MIN_LENGTH = 220
const MIN_SENTENCES = 3
const SENTENCES_PER_PARAGRAPH = 2
const FULL_PARAGRAPH_LENGTH = 120

/**
 * Matches lists, code, stack traces and URLs. Texts with these are not split, because a line break can change their
 * meaning.
 */
const STRUCTURE = /[\n`]|:\/\/|^(?:#{1,6}|[-*+]|\d+\.|>)\s|^\|/
const SENTENCE_END = /[。！？!?]/
/**
 * Matches one sentence. A full stop (".") does not end a sentence, because it also occurs in numbers and file names.
 * "!" and "?" end a sentence only before a space, which is included in the match. If several of these marks follow each
 * other, only the first is tried as the end: broken encodings produce thousands in a row, which would take very long.
 */
const SENTENCE = /.+?(?:[。！？][。！？!?]*[”’"）】〕》」』]?|(?<![!?])[!?]+[”’"）】〕》」』]?(?=\s)|$)\s*/g

/** Prepares a text for display. Long text without line breaks is split into paragraphs of a few sentences. */
export function normalizeMarkdownForDisplay(content: string): string {
  const text = content.trim()
  if (!shouldAutoParagraph(text)) return text
  const sentences = splitReadableSentences(text)
  return sentences.length < MIN_SENTENCES ? text : paragraphsOf(sentences).join('\n\n')
}

const shouldAutoParagraph = (text: string): boolean =>
  text.length >= MIN_LENGTH && !STRUCTURE.test(text) && SENTENCE_END.test(text)

/** Splits a text into sentences, without losing a character. */
const splitReadableSentences = (text: string): string[] => text.match(SENTENCE) ?? [text]

/** True if the text ends inside bold words. A paragraph break there would show the asterisks. */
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
