import type { Project } from '@quillmere/domain/cloud-records'
import type { ProjectWikiListing } from '@quillmere/domain/wiki-records'
import { createSignal } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { messageOf } from '../lib/log.ts'
import { t } from '../text/t.ts'
import { applyProjectWikiResult, emptyProjectWikiState, type ProjectWikiState } from './tree.ts'

/** Manages the lists of documents, one for each project that the user has opened on the wiki page. */
export function createWikiTrees() {
  const [trees, setTrees] = createSignal<ReadonlyMap<string, ProjectWikiState>>(new Map())
  const newest = new Map<string, symbol>()
  const treeOf = (projectId: string) => trees().get(projectId) ?? emptyProjectWikiState
  const update = (projectId: string, change: Partial<ProjectWikiState>) =>
    setTrees(new Map(trees()).set(projectId, { ...treeOf(projectId), ...change }))

  /** Lists the documents of a project on a branch. Without a branch, uses the one selected before. Resolves to
   * `undefined` if another call for the same project was started meanwhile, because then this result is outdated. */
  async function load(
    project: Project,
    requestedBranch: string,
    refresh: boolean,
  ): Promise<ProjectWikiListing | undefined> {
    const mine = Symbol()
    newest.set(project.id, mine)
    const before = treeOf(project.id)
    const branch = requestedBranch || before.selectedBranch
    // If another branch has been selected, remove the documents of the old branch.
    const other = branch !== before.selectedBranch && {
      entries: [],
      revision: '',
      loaded: false,
      needsBranchSelection: false,
    }
    const { loaded } = { ...before, ...other }
    update(project.id, {
      ...other,
      selectedBranch: branch,
      loading: !loaded,
      refreshing: loaded,
      error: '',
    })
    const listing = await list(project, branch, refresh)
    if (newest.get(project.id) !== mine) return undefined
    update(project.id, applyProjectWikiResult(treeOf(project.id), listing, { branch, refresh }))
    return listing
  }

  return { treeOf, load }
}

async function list(project: Project, branch: string, refresh: boolean): Promise<ProjectWikiListing> {
  const { id: projectId, name: projectName, repositoryUrl } = project
  const failed = (error: string) => ({ ok: false, rootPath: '', branches: [], entries: [], error })
  const bridge = getBridge()
  if (!repositoryUrl.trim()) return failed(t('wikiProjectRepositoryMissing'))
  if (!bridge) return failed(t('wikiUnavailable'))
  const request = { projectId, projectName, repositoryUrl, branch: branch || undefined, refresh }
  return bridge.workspace.listProjectWiki(request).catch((error) => failed(messageOf(error)))
}
