import { markdownParagraphBoundary } from '../turn/answer.ts'

/** The answer of a turn, put together from messages that stream in pieces or come whole. Both ways of adding give the
 * text that was added. */
export class CodexAnswer {
  text = ''
  receivedDelta = false
  /** Kept beside the text: looking for it again at every piece would cost more and more. */
  #hasContent = false
  readonly #streamedMessages = new Set<string | undefined>()
  /** Where the message begins that is still coming in. */
  #openFrom: number | undefined
  /** Parts of the text, each from its start to its end, whose message has begun anew. */
  readonly #brokenOff: [number, number][] = []
  #activeMessage: string | undefined
  #completedSinceLastDelta = false

  get isBlank(): boolean {
    return !this.#hasContent
  }

  /** The answer as it stands in the end, without what broke off on the way. */
  get final(): string {
    return this.#brokenOff
      .reduceRight((text, [start, end]) => text.slice(0, start) + text.slice(end), this.text)
      .trim()
  }

  /** Nothing more comes of the message that was coming in. */
  breakOff(): void {
    if (this.#openFrom !== undefined) this.#brokenOff.push([this.#openFrom, this.text.length])
    this.#openFrom = undefined
  }

  appendDelta(piece: string, messageId: string | undefined): string {
    if (this.#openFrom === undefined || messageId !== this.#activeMessage) this.#openFrom = this.text.length
    const added = this.#append(piece, messageId)
    this.receivedDelta = true
    this.#streamedMessages.add(messageId)
    this.#completedSinceLastDelta = false
    return added
  }

  /** Nothing is added when the message has come in pieces already. */
  appendCompleted(message: string, messageId: string | undefined): string {
    return this.#streamedMessages.has(messageId) ? '' : this.#append(message, messageId)
  }

  markCompleted(messageId: string | undefined): void {
    if (messageId) this.#activeMessage = messageId
    if (this.#hasContent) this.#completedSinceLastDelta = true
    this.#openFrom = undefined
  }

  #append(piece: string, messageId: string | undefined): string {
    const added = this.#boundary(messageId) + piece
    this.text += added
    this.#hasContent ||= piece.trim() !== ''
    return added
  }

  #boundary(messageId: string | undefined): string {
    const isNew = messageId
      ? this.#activeMessage !== undefined && messageId !== this.#activeMessage
      : this.#completedSinceLastDelta
    if (messageId) this.#activeMessage = messageId
    return this.#hasContent && isNew ? markdownParagraphBoundary(this.text) : ''
  }
}
