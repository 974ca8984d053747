interface Message {
  readonly id: string | undefined
  text: string
  state: 'open' | 'whole' | 'broken'
}

/** The answer of a turn, put together from messages that stream in pieces or come whole. Both ways of adding give the
 * text that was added. */
export class AgentAnswer {
  receivedDelta = false
  /** Of all that was shown, what broke off included. */
  length = 0
  readonly #messages: Message[] = []
  readonly #streamed = new Set<string | undefined>()
  #ending = ''
  /** Kept beside the text: looking for it again at every piece would cost more and more. */
  #hasContent = false

  get isBlank(): boolean {
    return !this.#hasContent
  }

  /** The answer as it stands in the end, without what broke off on the way. */
  get final(): string {
    return this.#whole
      .reduce((answer, { text }) => answer + (answer.trim() && markdownParagraphBoundary(answer)) + text, '')
      .trim()
  }

  /** What the agent has said last. */
  get lastMessage(): string {
    return this.#whole.findLast(({ text }) => text.trim())?.text.trim() ?? ''
  }

  get #whole(): Message[] {
    return this.#messages.filter(({ state }) => state !== 'broken')
  }

  /** Nothing more comes of the message that was coming in. */
  breakOff(): void {
    const last = this.#messages.at(-1)
    if (last?.state === 'open') last.state = 'broken'
  }

  /** These count no more, though they seemed whole. */
  withdraw(isMeant: (messageId: string) => boolean): void {
    for (const message of this.#messages) if (isMeant(message.id ?? '')) message.state = 'broken'
  }

  appendDelta(piece: string, messageId: string | undefined): string {
    this.receivedDelta = true
    this.#streamed.add(messageId)
    return this.#append(piece, messageId)
  }

  /** Nothing is added when the message has come in pieces already. */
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

/** What has to stand between an answer so far and a new paragraph, for Markdown to show one. */
function markdownParagraphBoundary(answer: string): string {
  if (answer.endsWith('\n\n')) return ''
  return answer.endsWith('\n') ? '\n' : '\n\n'
}
