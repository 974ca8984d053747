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

/** Git setting that stores the user's decision to keep an origin that is not the project's repository. All worktrees of
 * the checkout share it. It contains the addresses of both repositories: if one of them changes, the user has to
 * decide again. */
const keepOriginSetting = 'remote.origin.quillmereKept'
const keepOriginValue = (origin: string, projectUrl: string) =>
  `${normalizeRepositoryUrl(origin)} not ${normalizeRepositoryUrl(projectUrl)}`

/** Returns the address of origin if it is not the project's repository and the user has not decided to keep it. Fails
 * if Git cannot read the address. `remotes` is the output of `remotesArgs`: pass it if it was read already. */
export async function findOriginMismatch(
  checkout: LocatedPath,
  projectUrl: string,
  remotes?: string,
): Promise<string | undefined> {
  const settings = (remotes ?? (await gitQueryAll(checkout, [remotesArgs]))[0] ?? '').split('\0')
  const url = 'remote.origin.url\n'
  const known = settings.findLast((setting) => setting.startsWith(url))?.slice(url.length)
  if (known && normalizeRepositoryUrl(known) === normalizeRepositoryUrl(projectUrl)) return undefined
  if (known && settings.includes(`${keepOriginSetting.toLowerCase()}\n${keepOriginValue(known, projectUrl)}`))
    return undefined
  // The user's Git settings may replace parts of addresses (`url.<base>.insteadOf`), so compare what Git really uses.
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

/** Earlier checks that found no mismatch: for each worktree, the project's address and the repository's Git settings at
 * that time. Until one of them changes, origin need not be checked again. */
const settledOrigins = new Map<string, string>()

/** Cached version of `findOriginMismatch`, for frequent checks. Runs Git only if the repository's settings have changed
 * since the last check. Returns undefined if Git cannot read the address. */
export async function checkOriginMismatch(
  checkout: LocatedPath,
  projectUrl: string,
  settings: string,
): Promise<string | undefined> {
  const key = JSON.stringify(checkout)
  const state = `${projectUrl}\n${settings}`
  if (settledOrigins.get(key) === state) return undefined
  try {
    const origin = await findOriginMismatch(checkout, projectUrl)
    if (origin) return withoutUrlCredentials(origin)
    settledOrigins.set(key, state)
  } catch {
    // Git could not read the address. Ask the user only if origin certainly differs.
  }
  return undefined
}

/** Fails if origin is not the project's repository and the user has not decided yet which of the two to use. */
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

/** Applies the user's decision about an origin that is not the project's repository: keeps it, or replaces its address
 * with the project's. */
export async function settleOrigin(decision: OriginDecision): Promise<OriginSettlement> {
  const { location = { kind: 'local' }, path, stays } = decision
  const checkout = { location, path }
  const change = (...args: string[]) => retryOnStaleLock(checkout, () => gitAt(checkout, ['config', ...args]))
  const isSame = (url: string, other: string) => isSameRepository(location, url, [other])
  try {
    const projectUrl = checkedRepositoryUrl(decision.repositoryUrl)
    const origin = (await gitQuery(checkout, ['config', '--get', 'remote.origin.url'])).stdout.trim()
    if (stays) await change('--add', keepOriginSetting, keepOriginValue(origin, projectUrl))
    else {
      const [pushUrl = ''] = await gitQueryAll(checkout, [['config', '--get', 'remote.origin.pushurl']])
      const known: [setting: string, address: string][] = [['remote.origin.url', origin]]
      // Git may have a separate address for pushes. Change it, too, if it leads to the old repository. Keep it if it
      // leads to the user's own fork.
      if (pushUrl && (await isSame(pushUrl.trim(), origin)))
        known.push(['remote.origin.pushurl', pushUrl.trim()])
      try {
        for (const [setting, address] of known) {
          const adaptedUrl = withSameCredentials(address, projectUrl)
          await change(setting, (await isSame(adaptedUrl, projectUrl)) ? adaptedUrl : projectUrl)
        }
        // Fetch, because the branches known so far are those of the old repository.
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

/** Returns `url` with the account and host name of `known`, an address that already works. A user with several
 * accounts at a Git host needs the right one in the address. */
function withSameCredentials(known: string, url: string): string {
  const [end, start] = [known, url].map((address) => {
    const form = normalizeRepositoryUrl(address)
    return address.toLowerCase().lastIndexOf(form.slice(form.indexOf('/') + 1))
  }) as [number, number]
  return end < 0 || start < 0 ? url : known.slice(0, end) + url.slice(start)
}
