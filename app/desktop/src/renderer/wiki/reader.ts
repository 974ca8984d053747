import type { Project } from '@quillmere/domain/cloud-records'
import { createTickets } from '@quillmere/domain/order'
import type { WikiFileResult } from '@quillmere/domain/wiki-records'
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

  function clear(reason = ''): void {
    tickets.cancel()
    setFile()
    setLoading(false)
    setError(reason)
  }

  async function read(project: Project, tree: ProjectWikiState, filePath: string): Promise<void> {
    const { selectedBranch: branch, revision } = tree
    const shown = file()
    // A refresh that brings nothing new leaves the reader where they are.
    if (shown?.ok && shown.revision === revision && shown.filePath === filePath) return
    if (!branch) return clear(t('wikiChooseBranch'))
    const bridge = getBridge()
    if (!bridge) return clear(t('wikiFileUnavailable'))
    clear()
    setLoading(true)
    const isNewest = tickets.take()
    const { id: projectId, name: projectName, repositoryUrl } = project
    const request = {
      projectId,
      projectName,
      repositoryUrl,
      branch,
      revision: revision || undefined,
      filePath,
    }
    let failure = ''
    const result = await bridge.workspace.readProjectWikiFile(request).catch((reason) => {
      failure = messageOf(reason)
    })
    if (!isNewest()) return
    setLoading(false)
    setFile(result ?? undefined)
    if (!result?.ok) setError(result?.error || failure || t('wikiFileUnavailable'))
  }

  return { file, loading, error, clear, read }
}
