import { markdownParagraphBoundary } from '../turn/answer.ts'

/** The answer of a turn, put together from the messages of the main agent. */
export class ClaudeAnswer {
  text = ''
  readonly #messages = new Map<string, string>()

  get messageCount(): number {
    return this.#messages.size
  }

  /** Takes a message as it reads now and gives the text that this adds to the answer. Some versions of the CLI
   * repeat what they sent of a message before, others send each of its blocks alone. */
  append(messageId: string, message: string): string {
    if (!message) return ''
    const before = this.#messages.get(messageId) ?? ''
    this.#messages.set(messageId, message)
    const added = message.startsWith(before) ? message.slice(before.length) : this.#boundary() + message
    this.text += added
    return added
  }

  #boundary(): string {
    return this.text.trim() ? markdownParagraphBoundary(this.text) : ''
  }
}
