import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { answer } from '../bridge/answer.ts'
import type { AllHandlers, Caller } from '../bridge/contract.ts'
import type { BridgeInfo } from '../bridge/message.ts'
import type { DesktopHost } from './desktop-host.ts'
import { askForPath } from './dialogs.ts'
import { findBrowser, missingBrowserMessage } from './find-browser.ts'
import { bindingName, isolatedWorld, type UpMessage } from './messages.ts'
import { openOutside } from './open-outside.ts'
import { type PageSource, pageOrigin, readPageFile } from './page-files.ts'
import { type BrowserPipe, launchBrowser } from './pipe.ts'
import { prepareProfile } from './profile.ts'
import { AppWindow } from './window.ts'

export interface BrowserHostSettings extends PageSource {
  /** Where the build put the two scripts that run in every page. */
  scriptsFolder: string
  /** The browser keeps the page's storage here. One running application for each folder. */
  profileFolder: string
  info: BridgeInfo
  /** Opens a port for programs that drive the window; 0 lets the browser choose one. */
  debugPort: string | undefined
  log(level: 'info' | 'warn' | 'error', scope: string, event: string, details?: object): void
}

export interface BrowserHost extends DesktopHost {
  /** Opens the first window. "elsewhere": the application runs already and has opened one more window. */
  open(handlers: Partial<AllHandlers>): Promise<'here' | 'elsewhere'>
  /** Resolves when the last window has closed and the browser has written its files. */
  closed: Promise<void>
}

const title = 'Quillmere'
const startPage = `data:text/html,<title>${title}</title><body style=background:%23f6f6f3>`
const closeMs = 5000
/** The browser's exit code when it cannot hand over to the one that runs, as without a display. */
const profileInUse = 21

/** The page calls a cloud service on this machine and handles images of the clipboard. The browser's own question
 * would be invisible. Older browsers know fewer names. */
const permissions = ['loopback-network', 'local-network', 'clipboard-read', 'clipboard-write']

export function createBrowserHost(settings: BrowserHostSettings): BrowserHost {
  const windows = new Map<string, AppWindow>()
  const closing = new AbortController()
  let pipe: BrowserPipe
  let handlers: Partial<AllHandlers> = {}
  let opened: () => void
  let ended: () => void
  const closed = new Promise<void>((resolve) => {
    ended = resolve
  })

  const scripts = [
    {
      worldName: isolatedWorld,
      source: readFileSync(join(settings.scriptsFolder, 'isolated-world.js'), 'utf8'),
    },
    { source: pageScript(settings) },
  ]
  const windowOf = (caller: Caller) => {
    if (caller instanceof AppWindow && windows.has(caller.session)) return caller
    throw new Error('The window has closed.')
  }

  const openWindow = async (window: AppWindow) => {
    windows.set(window.session, window)
    const ready = [
      window.send('Page.enable'),
      window.send('Runtime.enable'),
      window.send('Runtime.addBinding', { name: bindingName, executionContextName: isolatedWorld }),
      // The isolated world listens before the page's script speaks.
      ...scripts.map((script) => window.send('Page.addScriptToEvaluateOnNewDocument', script)),
    ]
    window.send('Runtime.runIfWaitingForDebugger')
    // A page that loads earlier comes up without its bridge.
    await Promise.all(ready)
    guarded.add(window)
    await showPage(window)
  }

  /** Windows whose next document gets the bridge. */
  const guarded = new WeakSet<AppWindow>()

  /** In place of the start page, or "Back" would lead there. */
  const showPage = (window: AppWindow) =>
    window.send('Runtime.evaluate', { expression: `location.replace('${pageOrigin}/')` })

  const blockedFrame = (url: string) =>
    settings.log('warn', 'wiki.security', 'blocked_embedded_navigation', { scheme: schemeOf(url) })

  const receive = async (window: AppWindow, message: UpMessage, world: number) => {
    if ('id' in message) {
      const { id, op, args } = message
      try {
        const value = await answer(handlers, window, op, args)
        window.deliver({ id, value: value ?? null }, world)
      } catch (error) {
        window.deliver({ id, error: error instanceof Error ? error.message : String(error) }, world)
      }
    } else if (message.host === 'open-outside') host.openExternal(message.url)
    else if (message.host === 'blocked-frame') blockedFrame(message.url)
    else await window.enlarge()
  }

  const run = (work: Promise<unknown>) => {
    // What fails here was meant for a page that has just gone.
    work.catch(() => {})
  }

  const listeners: Parameters<typeof launchBrowser>[2] = {
    'Target.attachedToTarget': ({ sessionId, targetInfo }) => {
      if (targetInfo.url === startPage) run(openWindow(new AppWindow(pipe, sessionId, targetInfo.targetId)))
      // A window or tab that the browser opened on its own.
      else run(pipe.send('Target.closeTarget', { targetId: targetInfo.targetId }))
    },
    'Target.detachedFromTarget': ({ sessionId }) => {
      // Without a window the browser may go on in the background.
      if (windows.delete(sessionId) && windows.size === 0) host.quit()
    },
    'Runtime.executionContextCreated': ({ context }, session) => {
      const window = windows.get(session)
      if (context.name !== isolatedWorld || context.auxData.frameId !== window?.target) return
      if (context.origin !== pageOrigin) return
      window.world = context.id
      opened()
    },
    'Runtime.executionContextDestroyed': ({ executionContextId }, session) => {
      const window = windows.get(session)
      if (window?.world === executionContextId) window.world = undefined
    },
    'Runtime.executionContextsCleared': (_, session) => {
      const window = windows.get(session)
      if (window) window.world = undefined
    },
    'Runtime.bindingCalled': ({ name, payload, executionContextId }, session) => {
      const window = windows.get(session)
      if (name === bindingName && window?.world === executionContextId)
        run(receive(window, JSON.parse(payload), executionContextId))
    },
    'Fetch.requestPaused': ({ requestId, frameId, resourceType, request }) => {
      const embedded =
        resourceType === 'Document' && ![...windows.values()].some(({ target }) => target === frameId)
      if (embedded) blockedFrame(request.url)
      if (embedded || !request.url.startsWith(`${pageOrigin}/`))
        // "Aborted" leaves the present document in place; other reasons replace it by an error page.
        run(pipe.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }))
      else
        run(
          readPageFile(request.url, settings).then(({ status, headers, body }) =>
            pipe.send('Fetch.fulfillRequest', {
              requestId,
              responseCode: status,
              responseHeaders: headers,
              body: body.toString('base64'),
            }),
          ),
        )
    },
    'Page.frameNavigated': ({ frame }, session) => {
      // The guards of the page and of its requests come first; this is for what gets past both.
      const window = windows.get(session)
      if (frame.id !== window?.target || frame.url.startsWith(`${pageOrigin}/`)) return
      if (frame.url !== startPage) run(window.send('Page.navigate', { url: `${pageOrigin}/` }))
      // On a busy machine the start page may come after the call for the application's page, and undo it.
      else if (guarded.has(window)) run(showPage(window))
    },
    'Inspector.targetCrashed': (_, session) => {
      settings.log('error', 'window', 'page_crashed')
      run(pipe.send('Page.reload', {}, session))
    },
  }

  const host: BrowserHost = {
    closed,
    async open(work) {
      handlers = work
      const command = findBrowser()
      if (!command) throw new Error(missingBrowserMessage)
      prepareProfile(settings.profileFolder)
      const firstWindow = new Promise<'here'>((resolve) => {
        opened = () => resolve('here')
      })
      pipe = launchBrowser(command, browserFlags(settings), listeners)
      for (const name of permissions) {
        const permission = { permission: { name }, setting: 'granted', origin: pageOrigin }
        run(pipe.send('Browser.setPermission', permission))
      }
      // For the browser as a whole: a frame in a process of its own would else send its first request unseen.
      run(
        pipe.send('Fetch.enable', {
          patterns: [{ urlPattern: `${pageOrigin}/*` }, { urlPattern: '*', resourceType: 'Document' }],
        }),
      )
      await pipe
        .send('Target.setAutoAttach', {
          autoAttach: true,
          waitForDebuggerOnStart: true,
          flatten: true,
          filter: [{ type: 'page' }],
        })
        .catch(() => {})
      const gone = pipe.exited.then(({ code, signal, output }) => {
        closing.abort()
        ended()
        // The running application has taken over.
        if (code === 0) return 'elsewhere' as const
        if (code === profileInUse) throw new Error('Quillmere is already running on this home folder.')
        throw new Error(`The browser ended with ${signal ?? `code ${code}`} (${command}).\n${output}`)
      })
      return Promise.race([firstWindow, gone])
    },
    broadcast(event, value) {
      for (const window of windows.values()) window.push(event, value)
    },
    toggleMaximize: async (caller) => windowOf(caller).toggleMaximize(),
    chooseFolder: (_, { title, defaultPath }) =>
      askForPath({ kind: 'folder', title, folder: defaultPath }, closing.signal),
    chooseFile: (_, { title, filter }) =>
      askForPath({ kind: 'open', title, extensions: filter.extensions }, closing.signal),
    chooseSaveTarget: (_, { title, defaultName, filter }) =>
      askForPath({ kind: 'save', title, name: defaultName, extensions: filter.extensions }, closing.signal),
    showMenu(caller, items) {
      run(
        windowOf(caller)
          .call(
            'showMenu',
            items.map(({ label }) => label),
          )
          .then((choice) => items[choice]?.run()),
      )
    },
    readClipboardImage: async (caller) => {
      const window = windowOf(caller)
      return window.focused(() => window.call('readClipboardImage'))
    },
    writeClipboardImage: async (caller, dataUrl) => {
      const window = windowOf(caller)
      return window.focused(() => window.call('writeClipboardImage', dataUrl))
    },
    imageSize: async (caller, dataUrl) => windowOf(caller).call('imageSize', dataUrl),
    openExternal(url) {
      openOutside(url, (error) =>
        settings.log('warn', 'window', 'open_outside_failed', { message: error.message }),
      )
    },
    // A browser window has no badge.
    showBadge: async () => false,
    quit() {
      pipe.send('Browser.close').catch(() => {})
      const timer = setTimeout(() => pipe.kill(), closeMs)
      pipe.exited.finally(() => clearTimeout(timer)).catch(() => {})
    },
  }
  return host
}

/** The page's script names its information as a free variable. */
function pageScript({ scriptsFolder, info }: BrowserHostSettings): string {
  const source = readFileSync(join(scriptsFolder, 'page-world.js'), 'utf8')
  return `((pageInfo) => {${source}\n})(${JSON.stringify({ ...info, origin: pageOrigin })})`
}

function schemeOf(url: string): string {
  return /^([a-z][a-z0-9+.-]*):/i.exec(url)?.[1]?.toLowerCase() ?? 'unknown'
}

function isHeadless(): boolean {
  if (process.env.QUILLMERE_HEADLESS === '1') return true
  if (process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return false
  console.error('There is no display, so Quillmere runs without a visible window.')
  return true
}

/** Elsewhere the browser asks the system by itself. The page goes by the first language. */
function languageFlags({ LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env): string[] {
  if (process.platform !== 'linux') return []
  // "zh_CN.UTF-8" is "zh-CN" here; "C" and "POSIX" name no language.
  const chosen = [...(LANGUAGE ?? '').split(':'), LC_ALL || LC_MESSAGES || LANG || '']
    .map((name) => name.replace(/[.@].*/, '').replace('_', '-'))
    .filter((tag) => /^[a-z]{2,3}(-[A-Z]{2})?$/.test(tag))
  const languages = new Set([...chosen.flatMap((tag) => [tag, tag.split('-')[0]]), 'en-US', 'en'])
  return [`--accept-lang=${[...languages].join(',')}`]
}

function browserFlags({ profileFolder, debugPort, apiOrigin }: BrowserHostSettings): string[] {
  const isRoot = process.getuid?.() === 0
  const insecureApi =
    apiOrigin?.startsWith('http:') && !/^http:\/\/(127\.0\.0\.1|localhost)(:|$)/.test(apiOrigin)
  return [
    `--app=${startPage}`,
    '--window-size=1440,920',
    `--user-data-dir=${profileFolder}`,
    `--class=${title}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--disable-sync',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-extensions',
    '--password-store=basic',
    '--use-mock-keychain',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    '--disable-background-timer-throttling',
    // Once only: of several such flags the last one wins.
    '--disable-features=Translate,MediaRouter',
    ...languageFlags(),
    ...(isHeadless() ? ['--headless=new'] : []),
    ...(debugPort === undefined ? [] : [`--remote-debugging-port=${debugPort}`]),
    // The browser refuses to run as root with its sandbox.
    ...(isRoot ? ['--no-sandbox'] : []),
    // A service inside a company may have an http address, which a page with an https one may not call.
    ...(insecureApi ? [`--unsafely-treat-insecure-origin-as-secure=${apiOrigin}`] : []),
    // Hides the warning about either of them.
    ...(isRoot || insecureApi ? ['--test-type'] : []),
  ]
}
