import type { Project } from '@quillmere/domain/cloud-records'
import { createTickets } from '@quillmere/domain/order'
import { type WikiFileResult, wikiRevisionChanged } from '@quillmere/domain/wiki-records'
import { createSignal } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { messageOf } from '../lib/log.ts'
import { t } from '../text/t.ts'
import type { ProjectWikiState } from './tree.ts'

/** The document on screen, as the repository has it. */
export function createWikiReader() {
  const [file, setFile] = createSignal<WikiFileResult>()
  const [loading, setLoading] = createSignal(false)
  const [error, setError] = createSignal('')
  const tickets = createTickets()

  function clear(): void {
    tickets.cancel()
    setFile()
    setLoading(false)
    setError('')
  }

  /** `listAnew` is for a branch that has moved on since the tree was listed. */
  async function read(
    project: Project,
    filePath: string,
    tree: () => ProjectWikiState,
    listAnew: () => Promise<unknown>,
  ): Promise<void> {
    clear()
    setLoading(true)
    const isNewest = tickets.take()
    const ask = async (): Promise<Partial<WikiFileResult>> => {
      const { selectedBranch: branch, revision } = tree()
      const { id: projectId, name: projectName, repositoryUrl } = project
      const request = { projectId, projectName, repositoryUrl, branch, revision, filePath }
      const asked = getBridge()?.workspace.readProjectWikiFile(request)
      return (await asked?.catch((reason) => ({ error: messageOf(reason) }))) ?? {}
    }
    let result = await ask()
    if (isNewest() && result.error === wikiRevisionChanged) {
      await listAnew()
      if (isNewest()) result = await ask()
    }
    if (!isNewest()) return
    setLoading(false)
    if (result.ok) setFile(result as WikiFileResult)
    else setError(result.error || t('wikiFileUnavailable'))
  }

  return { file, loading, error, clear, read }
}
