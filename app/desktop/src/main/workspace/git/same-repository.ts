import { normalizeRepositoryUrl } from '@quillmere/domain/repository-url'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'

/** True if two addresses lead to the same repository. A user with two accounts at a Git host may have defined an
 * alias of the host for each account in their SSH settings. So aliases are resolved before the comparison. */
export async function isSameRepository(
  location: WorkspaceLocation,
  url: string,
  others: string[],
): Promise<boolean> {
  const forms = others.map(normalizeRepositoryUrl)
  if (forms.includes(normalizeRepositoryUrl(url))) return true
  const real = await Promise.all([url, ...others].map((address) => realForm(location, address)))
  return real.lastIndexOf(real[0]!) > 0
}

async function realForm(location: WorkspaceLocation, url: string): Promise<string> {
  const form = normalizeRepositoryUrl(url)
  const [, host, path] = /^([^/]+)\/(.+)$/.exec(form) ?? []
  if (!host || host.startsWith('-') || /^(https?|file):/i.test(url.trim())) return form
  const { stdout } = await createWorkspaceExecutor(location)
    .exec({ command: 'ssh', args: ['-G', host], timeoutMs: 15_000 })
    .catch(() => ({ stdout: '' }))
  const [, name = host] = /^hostname (\S+)/m.exec(stdout) ?? []
  return normalizeRepositoryUrl(`ssh://${name}/${path}`)
}
