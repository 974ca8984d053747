import { checkedRepositoryUrl, normalizeRepositoryUrl } from '@quillmere/domain/repository-url'
import { withoutUrlCredentials } from '@quillmere/domain/secrets'
import type { OriginDecision, OriginSettlement } from '@quillmere/domain/workspace-records'
import type { LocatedPath } from '../location.ts'
import { fetchOriginRefs, remotesArgs } from './fetch.ts'
import { retryOnStaleLock } from './locks.ts'
import { gitQueryAll } from './query.ts'
import { gitAt, gitQuery } from './run.ts'
import { isSameRepository } from './same-repository.ts'
import { failureText, stoppable } from './steps.ts'

/** That a checkout stays with its origin is kept beside that address, for all its worktrees. It holds for these two
 * addresses: where one of them changes later, that is another question. */
const keptSetting = 'remote.origin.quillmereKept'
const keptValue = (origin: string, projectUrl: string) =>
  `${normalizeRepositoryUrl(origin)} not ${normalizeRepositoryUrl(projectUrl)}`

/** The address that origin leads to, where that is not the project's repository and its user has not said that it is meant
 * so. Fails where Git cannot tell. Whoever has asked for the settings of the remotes already gives the answer. */
export async function findOriginMismatch(
  checkout: LocatedPath,
  projectUrl: string,
  remotes?: string,
): Promise<string | undefined> {
  const settings = (remotes ?? (await gitQueryAll(checkout, [remotesArgs]))[0] ?? '').split('\0')
  const url = 'remote.origin.url\n'
  const known = settings.findLast((setting) => setting.startsWith(url))?.slice(url.length)
  if (known && normalizeRepositoryUrl(known) === normalizeRepositoryUrl(projectUrl)) return undefined
  if (known && settings.includes(`${keptSetting.toLowerCase()}\n${keptValue(known, projectUrl)}`))
    return undefined
  // Users have rules that rewrite addresses.
  const [used, expected] = await Promise.all([
    gitQuery(checkout, ['remote', 'get-url', 'origin'], stoppable()),
    gitQuery(checkout, ['ls-remote', '--get-url', '--', projectUrl], stoppable()).catch(() => undefined),
  ])
  const origin = used.stdout.trim()
  if (!origin || !projectUrl) return undefined
  const isSame = await isSameRepository(checkout.location, origin, [
    projectUrl,
    expected?.stdout.trim() ?? '',
  ])
  return isSame ? undefined : origin
}

/** By worktree the settings with which there was nothing to ask. */
const unquestioned = new Map<string, string>()

/** The same for those who look often: Git is asked only when the settings of the repository are others than before. */
export async function checkOriginMismatch(
  checkout: LocatedPath,
  projectUrl: string,
  settings: string,
): Promise<string | undefined> {
  const key = JSON.stringify(checkout)
  const state = `${projectUrl}\n${settings}`
  if (unquestioned.get(key) === state) return undefined
  try {
    const origin = await findOriginMismatch(checkout, projectUrl)
    if (origin) return withoutUrlCredentials(origin)
    unquestioned.set(key, state)
  } catch {
    // Where nobody can tell there is no question.
  }
  return undefined
}

/** Fails while its user has not said whether a checkout goes on with its origin. */
export async function assertOriginSettled(
  checkout: LocatedPath,
  projectUrl: string | undefined,
  remotes: string | undefined,
): Promise<void> {
  const origin =
    projectUrl && (await findOriginMismatch(checkout, projectUrl, remotes).catch(() => undefined))
  if (origin)
    throw new Error(
      `This would be pushed to ${origin}, but the project's repository is ${projectUrl}. Choose one of them above the message field, then push again.`,
    )
}

/** Does what the user has decided: origin gets the project's address, or stays. */
export async function settleOrigin(decision: OriginDecision): Promise<OriginSettlement> {
  const { location = { kind: 'local' }, path, stays } = decision
  const checkout = { location, path }
  const change = (...args: string[]) => retryOnStaleLock(checkout, () => gitAt(checkout, ['config', ...args]))
  const isSame = (url: string, other: string) => isSameRepository(location, url, [other])
  try {
    const projectUrl = checkedRepositoryUrl(decision.repositoryUrl)
    const origin = (await gitQuery(checkout, ['config', '--get', 'remote.origin.url'])).stdout.trim()
    if (stays) await change('--add', keptSetting, keptValue(origin, projectUrl))
    else {
      const [pushUrl = ''] = await gitQueryAll(checkout, [['config', '--get', 'remote.origin.pushurl']])
      const known: [setting: string, address: string][] = [['remote.origin.url', origin]]
      // Some push in another way than they fetch. A fork of their own stays where it is.
      if (pushUrl && (await isSame(pushUrl.trim(), origin)))
        known.push(['remote.origin.pushurl', pushUrl.trim()])
      try {
        for (const [setting, address] of known) {
          const ownWay = withSameCredentials(address, projectUrl)
          await change(setting, (await isSame(ownWay, projectUrl)) ? ownWay : projectUrl)
        }
        // What is known of the branches was true of the other repository.
        await fetchOriginRefs(checkout)
      } catch (error) {
        for (const setting of known) await change(...setting)
        throw error
      }
    }
    return { ok: true }
  } catch (error) {
    return { ok: false, error: failureText(error, 'The address could not be changed.') }
  }
}

/** An address as its user reaches another one: with their account or key, and their own name for the host. */
function withSameCredentials(known: string, url: string): string {
  const [end, start] = [known, url].map((address) => {
    const form = normalizeRepositoryUrl(address)
    return address.toLowerCase().lastIndexOf(form.slice(form.indexOf('/') + 1))
  }) as [number, number]
  return end < 0 || start < 0 ? url : known.slice(0, end) + url.slice(start)
}
