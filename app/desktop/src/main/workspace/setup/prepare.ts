import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { checkedRepositoryUrl } from '@quillmere/domain/repository-url'
import type {
  ProjectRepositoryPreparation,
  ProjectRepositoryRequest,
} from '@quillmere/domain/workspace-records'
import { outputLines } from '../git/refs.ts'
import { committingOptions, runGit } from '../git/run.ts'
import { failureText } from '../git/steps.ts'
import { firstCommitMessage, initialProjectReadmeContent } from './first-commit.ts'
import { gitIdentity } from './identity.ts'

const main = 'origin/main'

/** Makes sure that the repository of a new project has a branch from which tasks can start. If the repository is
 * empty, creates a first commit. */
export async function prepareProjectRepository(
  request: ProjectRepositoryRequest,
): Promise<ProjectRepositoryPreparation> {
  try {
    const url = checkedRepositoryUrl(request.repositoryUrl)
    if (!url) throw new Error('repositoryUrl is required.')
    const { branches, refCount } = await inspectRemoteRepository(url)
    if (branches.length > 0)
      return { ok: true, initialized: false, branch: branches.includes(main) ? main : branches[0], branches }
    if (refCount > 0)
      throw new Error(
        'The repository has Git refs but no branches. Quillmere will not create an unrelated main history automatically.',
      )
    return await initializeRemote(url, request)
  } catch (error) {
    const text = failureText(error, 'Unable to prepare the project repository.')
    return { ok: false, initialized: false, branches: [], error: text }
  }
}

async function inspectRemoteRepository(url: string): Promise<{ branches: string[]; refCount: number }> {
  const { stdout } = await runGit(['ls-remote', '--', url], process.cwd())
  const refs = outputLines(stdout).flatMap((line) => line.split(/\s+/)[1] ?? [])
  const branches = refs
    .filter((ref) => ref.startsWith('refs/heads/'))
    .map((ref) => `origin/${ref.slice('refs/heads/'.length)}`)
  return { branches: [...new Set(branches)].sort((a, b) => a.localeCompare(b)), refCount: refs.length }
}

async function initializeRemote(
  url: string,
  request: ProjectRepositoryRequest,
): Promise<ProjectRepositoryPreparation> {
  const identity = gitIdentity(request)
  if (!identity) throw new Error('A Git user email is required to initialize an empty repository.')
  const folder = await mkdtemp(join(tmpdir(), 'quillmere-project-init-'))
  const git = (...args: string[]) => runGit(['-C', folder, ...args], dirname(folder))
  try {
    await git('init')
    await git('checkout', '-B', 'main')
    await git('config', 'user.name', identity.name)
    await git('config', 'user.email', identity.email)
    await writeFile(join(folder, 'README.md'), initialProjectReadmeContent(request.projectName))
    await git('add', '--', 'README.md')
    await git(...committingOptions, 'commit', '-m', firstCommitMessage)
    await git('remote', 'add', '--', 'origin', url)
    const refusal = await git('push', '--set-upstream', 'origin', 'main').then(
      () => undefined,
      (error: unknown) => ({ error }),
    )
    const { branches } = await inspectRemoteRepository(url)
    // Even if the push was rejected, the branch may exist now, because another user has created it at the same time.
    if (branches.includes(main)) return { ok: true, initialized: !refusal, branch: main, branches }
    throw (
      refusal?.error ??
      new Error('The repository initialization push completed, but origin/main could not be verified.')
    )
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
  }
}
