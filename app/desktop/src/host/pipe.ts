import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'

/** Events of the browser that the application listens to, with their parameters. */
export interface BrowserEvents {
  'Target.attachedToTarget': {
    sessionId: string
    targetInfo: { targetId: string; type: string; url: string }
  }
  'Target.detachedFromTarget': { sessionId: string }
  'Runtime.executionContextCreated': {
    context: { id: number; origin: string; name: string; auxData: { frameId: string } }
  }
  'Runtime.executionContextDestroyed': { executionContextId: number }
  'Runtime.executionContextsCleared': object
  'Runtime.bindingCalled': { name: string; payload: string; executionContextId: number }
  'Fetch.requestPaused': {
    requestId: string
    frameId: string
    resourceType: string
    request: { url: string; method: string; headers: Record<string, string> }
    /** Set if the request was paused after the response headers had arrived. */
    responseStatusCode?: number
    responseHeaders?: { name: string; value: string }[]
  }
  'Page.frameRequestedNavigation': { frameId: string; url: string }
  'Page.frameStartedNavigating': { frameId: string; navigationType: string }
  'Page.javascriptDialogOpening': { type: string }
  'Page.javascriptDialogClosed': object
  'Page.frameNavigated': { frame: { id: string; parentId?: string; url: string } }
  'Page.loadEventFired': object
  'Inspector.targetCrashed': object
}

type Listener<E extends keyof BrowserEvents> = (params: BrowserEvents[E], sessionId: string) => void

export interface BrowserExit {
  code: number | null
  signal: NodeJS.Signals | null
  /** The last lines that the browser wrote to its error output, for an error message. */
  output: string
}

export interface BrowserPipe {
  /** Path of the browser's executable. */
  command: string
  /** Sends a browser command. The browser runs the commands of one session (the connection to one window or frame) in
   * the order in which they were sent. */
  send<Answer = void>(method: string, params?: object, sessionId?: string): Promise<Answer>
  /** Sends a browser command and ignores its response. Used for frequent commands. */
  post(method: string, params: object, sessionId?: string): void
  on<E extends keyof BrowserEvents>(event: E, listener: Listener<E>): void
  exited: Promise<BrowserExit>
  kill(): void
}

const keptOutput = 2000

/** Starts the browser and communicates with it over two pipes, which no other program can access. When this process
 * exits, the browser exits, too. */
export function launchBrowser(command: string, args: string[]): BrowserPipe {
  const child = spawn(command, ['--remote-debugging-pipe', ...args], {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  })
  const toBrowser = child.stdio[3] as Writable
  const fromBrowser = child.stdio[4] as Readable
  const waiting = new Map<
    number,
    { method: string; resolve(answer: never): void; reject(error: Error): void }
  >()
  const events = new EventEmitter()
  let lastId = 0
  let output = ''

  const receive = (text: string) => {
    const message = JSON.parse(text)
    if (!message.id) {
      events.emit(message.method, message.params, message.sessionId ?? '')
      return
    }
    const request = waiting.get(message.id)
    waiting.delete(message.id)
    if (message.error) request?.reject(new Error(`${request.method}: ${message.error.message}`))
    else request?.resolve(message.result as never)
  }

  // Each message ends with a zero byte. Join its chunks before decoding, because a character can be split between two
  // chunks.
  let parts: Buffer[] = []
  fromBrowser.on('data', (bytes: Buffer) => {
    let start = 0
    for (let end = bytes.indexOf(0); end >= 0; end = bytes.indexOf(0, start)) {
      parts.push(bytes.subarray(start, end))
      start = end + 1
      const text = Buffer.concat(parts).toString()
      parts = []
      receive(text)
    }
    if (start < bytes.length) parts.push(bytes.subarray(start))
  })
  fromBrowser.on('close', () => {
    for (const request of waiting.values()) request.reject(new Error('The browser has closed.'))
    waiting.clear()
  })
  // Ignore write errors, which happen if the browser has just exited: `exited` reports that.
  toBrowser.on('error', () => {})
  fromBrowser.on('error', () => {})
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    output = (output + text).slice(-keptOutput)
  })

  const post: BrowserPipe['post'] = (method, params, sessionId) => {
    toBrowser.write(`${JSON.stringify({ id: ++lastId, method, params, sessionId })}\0`)
  }
  const exited = new Promise<BrowserExit>((resolve, reject) => {
    child.on('error', ({ message }) => reject(new Error(`The browser could not be started: ${message}`)))
    // Wait for "exit" of the process, not for "close" of its pipes: after the pipes have closed, the browser is still
    // writing its files.
    child.on('exit', (code, signal) => resolve({ code, signal, output }))
  })
  // Avoid an unhandled rejection if the browser exits before anything waits for `exited`.
  exited.catch(() => {})

  return {
    command,
    post,
    send: (method, params = {}, sessionId) =>
      new Promise((resolve, reject) => {
        if (fromBrowser.destroyed) return reject(new Error('The browser has closed.'))
        post(method, params, sessionId)
        waiting.set(lastId, { method, resolve, reject })
      }),
    on: (event, listener) => void events.on(event, listener),
    exited,
    kill: () => child.kill('SIGKILL'),
  }
}
