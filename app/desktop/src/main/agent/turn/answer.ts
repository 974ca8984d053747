interface Message {
  readonly id: string | undefined
  text: string
  state: 'open' | 'whole' | 'broken'
}

/** The answer of a turn, built from messages that are streamed in pieces or received whole. Both `append…` functions
 * return the text that was added. */
export class AgentAnswer {
  receivedDelta = false
  /** Length of all the text that was shown, including interrupted messages. */
  length = 0
  readonly #messages: Message[] = []
  readonly #streamed = new Set<string | undefined>()
  #ending = ''
  /** True if any text isn't blank. Kept as a field, because searching the growing text at every piece would take
   * longer and longer. */
  #hasContent = false

  get isBlank(): boolean {
    return !this.#hasContent
  }

  /** The final answer, without interrupted messages. */
  get final(): string {
    return this.#whole
      .reduce((answer, { text }) => answer + (answer.trim() && markdownParagraphBoundary(answer)) + text, '')
      .trim()
  }

  /** The last message of the agent. */
  get lastMessage(): string {
    return this.#whole.findLast(({ text }) => text.trim())?.text.trim() ?? ''
  }

  get #whole(): Message[] {
    return this.#messages.filter(({ state }) => state !== 'broken')
  }

  /** Marks the message that is being received as interrupted. Nothing more of it will follow. */
  breakOff(): void {
    const last = this.#messages.at(-1)
    if (last?.state === 'open') last.state = 'broken'
  }

  /** Excludes messages from the final answer, although they seemed complete. */
  withdraw(isMeant: (messageId: string) => boolean): void {
    for (const message of this.#messages) if (isMeant(message.id ?? '')) message.state = 'broken'
  }

  appendDelta(piece: string, messageId: string | undefined): string {
    this.receivedDelta = true
    this.#streamed.add(messageId)
    return this.#append(piece, messageId)
  }

  /** Adds a whole message. Adds nothing if the message has already been streamed. */
  appendCompleted(message: string, messageId: string | undefined): string {
    return this.#streamed.has(messageId) ? '' : this.#append(message, messageId)
  }

  markCompleted(messageId: string | undefined): void {
    const last = this.#messages.at(-1)
    if (last && (messageId === undefined || last.id === messageId)) last.state = 'whole'
  }

  #append(piece: string, id: string | undefined): string {
    let message = this.#messages.at(-1)
    const goesOn = message && (id === undefined ? message.state === 'open' : message.id === id)
    const boundary = !goesOn && this.#hasContent ? markdownParagraphBoundary(this.#ending) : ''
    if (!message || !goesOn) {
      message = { id, text: '', state: 'open' }
      this.#messages.push(message)
    }
    message.text += piece
    const added = boundary + piece
    this.length += added.length
    this.#ending = (this.#ending + added).slice(-2)
    this.#hasContent ||= piece.trim() !== ''
    return added
  }
}

/** Returns the line breaks that Markdown needs between an answer and a new paragraph. */
function markdownParagraphBoundary(answer: string): string {
  if (answer.endsWith('\n\n')) return ''
  return answer.endsWith('\n') ? '\n' : '\n\n'
}
