import { execFile } from 'node:child_process'
import type { IncomingMessage } from 'node:http'
import { promisify } from 'node:util'
import { systemPrograms } from '../../host/system-programs.ts'
import { type Call, NotConnectedError, send } from './send.ts'

/** Proxies by the hosts that could last be reached only through them. */
const requiredProxies = new Map<string, string>()

/** Like `send`. If no connection can be opened and no variable names a proxy, tries the proxy in the settings of macOS or
 * Windows. Some companies allow no other way to the internet. */
export async function sendWithSystemProxy(url: string, call: Call): Promise<IncomingMessage> {
  const { protocol, host } = new URL(url)
  const requiredProxy = requiredProxies.get(host)
  try {
    return await send(url, { ...call, proxy: requiredProxy })
  } catch (error) {
    if (!(error instanceof NotConnectedError) || protocol !== 'https:') throw error
    if (requiredProxy) {
      // The computer may be in another network now, without this proxy.
      requiredProxies.delete(host)
      return sendWithSystemProxy(url, call)
    }
    const proxy = error.proxy ? '' : await readSystemProxy()
    if (!proxy) throw error
    const response = await send(url, { ...call, proxy })
    requiredProxies.set(host, proxy)
    return response
  }
}

/** Returns the URL of the proxy for https. Empty if there is none, or only a script that chooses one (a PAC file). */
async function readSystemProxy(): Promise<string> {
  const [command, ...args] = systemPrograms.proxySettings ?? []
  if (!command) return ''
  const { stdout } = await promisify(execFile)(command, args, { windowsHide: true }).catch(() => ({
    stdout: '',
  }))
  const setting = (name: string) => new RegExp(`\\b${name} +(?::|REG_\\w+) +(\\S+)`).exec(stdout)?.[1] ?? ''
  let proxy = ''
  if (setting('HTTPSEnable') === '1') proxy = `${setting('HTTPSProxy')}:${setting('HTTPSPort')}`
  // Windows has one proxy for everything, such as "proxy:8080", or a list, such as "http=one:80;https=two:80".
  if (setting('ProxyEnable') === '0x1')
    proxy = /(?:^|;)(?:https=)?([^=;]+)(?:;|$)/.exec(setting('ProxyServer'))?.[1] ?? ''
  const url = proxy.includes('://') ? proxy : `http://${proxy}`
  return URL.canParse(url) ? url : ''
}
