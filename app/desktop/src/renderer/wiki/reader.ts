import type { Project } from '@quillmere/domain/cloud-records'
import { createStaleGuard } from '@quillmere/domain/concurrency'
import { type WikiFileResult, wikiRevisionChanged } from '@quillmere/domain/wiki-records'
import { createSignal } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { messageOf } from '../lib/log.ts'
import { t } from '../text/t.ts'
import { isImagePath } from './document/as-markdown.ts'
import { readCachedWikiDocumentAsset } from './document/asset-cache.ts'
import type { WikiDocumentSource } from './document/source.ts'
import type { ProjectWikiState } from './tree.ts'

/** Loads the selected document from the repository, and the files that it uses. */
export function createWikiReader() {
  const [document, setDocument] = createSignal<WikiDocumentSource>()
  const [loading, setLoading] = createSignal(false)
  const [error, setError] = createSignal('')
  const staleGuard = createStaleGuard()
  let usesOther = (_assets: ProjectWikiState['assets']) => false

  function clear(): void {
    staleGuard.cancel()
    setDocument()
    setLoading(false)
    setError('')
  }

  function show(
    project: Project,
    { filePath = '', content = '', branch = '', revision }: Partial<WikiFileResult>,
    tree: ProjectWikiState,
  ): void {
    const { id: projectId, name: projectName, repositoryUrl } = project
    setError('')
    const used = new Set<string>()
    usesOther = (assets) => [...used].some((path) => assets[path] !== tree.assets[path])
    setDocument({
      filePath,
      content,
      projectId,
      readAsset(path) {
        used.add(path)
        // Reads the file from the same commit as the document.
        return readCachedWikiDocumentAsset({
          projectId,
          projectName,
          repositoryUrl,
          branch,
          revision,
          filePath: path,
        })
      },
    })
  }

  function fail(error: string): void {
    setDocument()
    setError(error || t('wikiFileUnavailable'))
  }

  /** Loads a document. The previous document stays visible meanwhile. If commits were added to the branch after its
   * documents had been listed, calls `listAnew` and tries once more. */
  async function read(
    project: Project,
    filePath: string,
    tree: () => ProjectWikiState,
    listAnew: () => Promise<unknown>,
  ): Promise<void> {
    setError('')
    setLoading(true)
    const isNewest = staleGuard.begin()
    const ask = async (): Promise<Partial<WikiFileResult>> => {
      const { selectedBranch: branch, revision } = tree()
      const { id: projectId, name: projectName, repositoryUrl } = project
      const request = { projectId, projectName, repositoryUrl, branch, revision, filePath }
      if (isImagePath(filePath)) return readCachedWikiDocumentAsset(request)
      const response = getBridge()?.workspace.readProjectWikiFile(request)
      return (await response?.catch((reason) => ({ error: messageOf(reason) }))) ?? {}
    }
    let result = await ask()
    if (isNewest() && result.error === wikiRevisionChanged) {
      await listAnew()
      if (isNewest()) result = await ask()
    }
    if (!isNewest()) return
    setLoading(false)
    if (result.ok) return show(project, result, tree())
    fail(result.error ?? '')
  }

  return {
    document,
    loading,
    error,
    clear,
    read,
    fail,
    /** True if the document has to be loaded again: a file that it uses has changed, or loading it has failed. */
    isOutdated: (assets: ProjectWikiState['assets']) => error() !== '' || usesOther(assets),
  }
}
