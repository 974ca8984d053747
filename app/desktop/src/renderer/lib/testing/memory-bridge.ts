import type { AuthSession } from '@quillmere/domain/cloud-records'
import type { RendererLogEvent } from '@quillmere/domain/shell-records'
import type { DesktopBridge } from '../../../bridge/contract.ts'

/** Installs a bridge to a fake main process that keeps everything in memory. `files` contains the page's JSON files
 * as text. Tests can replace any operation of `bridge`. */
export function installMemoryBridge({ apiUrl = 'http://127.0.0.1:9/v1' } = {}) {
  const files = new Map<string, string>()
  const log: RendererLogEvent[] = []
  let session: AuthSession | null = null
  const tokenOf = (stored: AuthSession | null) => stored?.session.token

  const bridge = {
    platform: 'linux',
    version: '0.1.75',
    appInfo: { version: '0.1.75', gitCommit: '00000000' },
    config: {
      getApiConfig: async () => ({
        environment: 'stage',
        baseUrl: apiUrl,
        source: 'default',
        knownBaseUrls: { stage: apiUrl, production: apiUrl },
      }),
    },
    session: {
      read: async () => session,
      save: async (next: AuthSession, replaces: string | null) => {
        if (replaces !== null && tokenOf(session) !== replaces) return false
        session = next
        return true
      },
      clear: async (token: string) => {
        if (tokenOf(session) !== token) return false
        session = null
        return true
      },
    },
    work: {
      list: async () => [],
      take: async () => false,
      end: async () => true,
      onChange: () => () => {},
    },
    log: { event: async (event: RendererLogEvent) => log.push(event) > 0 },
    cache: {
      readJson: async (key: string) => JSON.parse(files.get(key) ?? 'null'),
      writeJson: async (key: string, value: unknown) => {
        files.set(key, JSON.stringify(value))
        return true
      },
      writeListEnd: async (key: string, start: number, items: unknown[]) => {
        const held = files.get(key)
        if (held) files.set(key, JSON.stringify([...JSON.parse(held).slice(0, start), ...items]))
        return held !== undefined
      },
      deleteJson: async (key: string) => files.delete(key),
    },
  } as unknown as DesktopBridge
  globalThis.quillmere = bridge
  return { bridge, files, log }
}
