import type { Caller, PushEvent, PushValue } from '../bridge/contract.ts'
import type { MainMessage } from '../bridge/message.ts'
import { type IsolatedWorld, smallestWindow } from './messages.ts'
import type { BrowserPipe } from './pipe.ts'

interface Bounds {
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen'
  width: number
  height: number
}

/** The isolated world of one document. Its id returns when the page gets a process of its own again, as after a crash;
 * this object does not. */
export interface DocumentWorld {
  readonly contextId: number
  /** What the page gets next. */
  readonly messages: { value: string }[]
}

/** At a message of 100 MB the browser closes its pipe, and everything ends. There a character takes three bytes at most. */
const MAX_TEXT_LENGTH = 30_000_000

/** One window of the application. Its page may be loaded anew; the window stays the same caller. */
export class AppWindow implements Caller {
  /** Of the page that is shown now; none between two documents. */
  world: DocumentWorld | undefined
  readonly #pipe: BrowserPipe
  readonly session: string
  /** The browser uses one id for a page and its main frame. */
  readonly target: string

  constructor(pipe: BrowserPipe, session: string, target: string) {
    this.#pipe = pipe
    this.session = session
    this.target = target
  }

  send<Answer = void>(method: string, params?: object): Promise<Answer> {
    return this.#pipe.send<Answer>(method, params, this.session)
  }

  push<E extends PushEvent>(event: E, value: PushValue<E>): void {
    this.deliver({ event, value: value ?? null })
  }

  /** Sends a message to the page. One for a document that has gone is dropped, and so is an event that is too long. An
   * answer that is too long becomes a failure. */
  deliver(message: MainMessage, world = this.world): void {
    if (!world || world !== this.world) return
    const value = JSON.stringify(message)
    if (value.length > MAX_TEXT_LENGTH) {
      if ('id' in message)
        this.deliver({ id: message.id, error: 'The answer is too long to be shown.' }, world)
      return
    }
    const isFirst = world.messages.push({ value }) === 1
    // Messages come in groups, and each call passes through three processes.
    if (isFirst) setImmediate(() => this.#deliverAll(world))
  }

  #deliverAll(world: DocumentWorld): void {
    const { contextId, messages } = world
    let count = 0
    for (let room = MAX_TEXT_LENGTH; count < messages.length; count++) {
      room -= messages[count]!.value.length
      if (room < 0) break
    }
    const call = {
      executionContextId: contextId,
      functionDeclaration: 'function(...texts) { for (const text of texts) deliver(text) }',
      arguments: messages.splice(0, count),
    }
    this.#pipe.post('Runtime.callFunctionOn', call, this.session)
    if (messages.length > 0) this.#deliverAll(world)
  }

  /** Calls a function of the isolated world and waits for its answer. */
  async call<Name extends Exclude<keyof IsolatedWorld, 'deliver'>>(
    name: Name,
    ...args: Parameters<IsolatedWorld[Name]>
  ): Promise<Awaited<ReturnType<IsolatedWorld[Name]>>> {
    if (!this.world) throw new Error('The window shows no page.')
    const { result, exceptionDetails } = await this.send<{
      result: { value: Awaited<ReturnType<IsolatedWorld[Name]>> }
      exceptionDetails?: { text: string; exception?: { description?: string } }
    }>('Runtime.callFunctionOn', {
      executionContextId: this.world.contextId,
      functionDeclaration: `function(...args) { return ${name}(...args) }`,
      arguments: args.map((value) => ({ value })),
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  /** Runs `work` while the page believes that it has the focus, which the clipboard asks for. */
  async focused<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    await this.send('Emulation.setFocusEmulationEnabled', { enabled: true })
    try {
      return await work()
    } finally {
      this.send('Emulation.setFocusEmulationEnabled', { enabled: false }).catch(() => {})
    }
  }

  async toggleMaximize(): Promise<boolean> {
    const { windowId, bounds } = await this.#bounds()
    const maximize = bounds.windowState !== 'maximized'
    await this.#pipe.send('Browser.setWindowBounds', {
      windowId,
      bounds: { windowState: maximize ? 'maximized' : 'normal' },
    })
    // Not read back: the browser's answer lags behind the window manager.
    return maximize
  }

  async enlarge(): Promise<void> {
    const { windowId, bounds } = await this.#bounds()
    if (bounds.windowState !== 'normal') return
    await this.#pipe.send('Browser.setWindowBounds', {
      windowId,
      bounds: {
        width: Math.max(bounds.width, smallestWindow.width),
        height: Math.max(bounds.height, smallestWindow.height),
      },
    })
  }

  #bounds() {
    return this.#pipe.send<{ windowId: number; bounds: Bounds }>('Browser.getWindowForTarget', {
      targetId: this.target,
    })
  }
}
