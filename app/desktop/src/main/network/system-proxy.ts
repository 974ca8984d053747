import { execFile } from 'node:child_process'
import type { IncomingMessage } from 'node:http'
import { promisify } from 'node:util'
import { systemPrograms } from '../../host/system-programs.ts'
import { type Call, NotConnectedError, send } from './send.ts'

/** The proxy in the settings of macOS or Windows, if the last connection was only possible through it. */
let requiredProxy = ''

/** Like `send`. If no connection can be opened and no variable names a proxy, tries the proxy in the settings of macOS or
 * Windows. Some companies allow no other way to the internet. */
export async function sendWithSystemProxy(url: string, call: Call): Promise<IncomingMessage> {
  const proxy = requiredProxy
  try {
    return await send(url, { ...call, proxy })
  } catch (error) {
    if (!(error instanceof NotConnectedError) || !url.startsWith('https:')) throw error
    const isUserProxy = !proxy && error.proxy !== undefined
    if (isUserProxy) throw error
    // The required proxy may be missing in the network to which the computer is connected now.
    const other = proxy ? '' : await readSystemProxy()
    if (other === proxy) throw error
    const response = await send(url, { ...call, proxy: other })
    requiredProxy = other
    return response
  }
}

/** Returns the URL of the proxy for https. Empty if there is none, or only a script that chooses one (a PAC file). */
async function readSystemProxy(): Promise<string> {
  const [command, ...args] = systemPrograms.proxySettings ?? []
  if (!command) return ''
  const { stdout } = await promisify(execFile)(command, args).catch(() => ({ stdout: '' }))
  const setting = (name: string) => new RegExp(`\\b${name} +(?::|REG_\\w+) +(\\S+)`).exec(stdout)?.[1] ?? ''
  if (setting('HTTPSEnable') === '1') return `http://${setting('HTTPSProxy')}:${setting('HTTPSPort')}`
  if (setting('ProxyEnable') !== '0x1') return ''
  // Windows has one proxy for everything, such as "proxy:8080", or a list, such as "http=one:80;https=two:80".
  const [, proxy = ''] = /(?:^|;)(?:https=)?([^=;]+)(?:;|$)/.exec(setting('ProxyServer')) ?? []
  return proxy && !proxy.includes('://') ? `http://${proxy}` : proxy
}
