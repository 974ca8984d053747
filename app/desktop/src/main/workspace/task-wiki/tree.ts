import { wikiTreeRoot } from '@quillmere/domain/wiki-paths'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { gitQueryAll } from '../git/query.ts'
import { gitAt } from '../git/run.ts'
import { type LocatedPath, workspacePathJoin } from '../location.ts'
import { defaultDesignIndex, defaultDiscussIndex } from './index-pages.ts'
import { defaultWikiScript } from './script.ts'
import { defaultWikiStyles } from './styles.ts'
import { defaultWorklogReadme } from './worklog-readme.ts'

const folders = ['worklog', 'design', 'discuss', 'assets/styles', 'assets/scripts', 'assets/images']

/** Creates the standard files of the project's wiki in a task's worktree. If the branch already has a committed wiki,
 * missing files are not created: the team has deleted them. */
export async function ensureTaskWiki(
  location: WorkspaceLocation,
  worktreePath: string,
  language: string,
): Promise<{ created: boolean; rootPath: string }> {
  const at = (path: string) => `${wikiTreeRoot}/${path}`
  const files = [
    { path: at('worklog/README.md'), contents: defaultWorklogReadme(language) },
    // Older projects have a README in a section instead of an index page. Then no index page is created.
    {
      path: at('design/index.html'),
      contents: defaultDesignIndex(language),
      unless: [at('design/README.md')],
    },
    {
      path: at('discuss/index.html'),
      contents: defaultDiscussIndex(language),
      unless: [at('discuss/README.md')],
    },
    { path: at('assets/styles/wiki.css'), contents: defaultWikiStyles() },
    { path: at('assets/scripts/wiki.js'), contents: defaultWikiScript() },
  ]
  const worktree = { location, path: worktreePath }
  const rootPath = workspacePathJoin(location, worktreePath, wikiTreeRoot)
  const [sparseFolders, committed] = await gitQueryAll(worktree, [
    ['sparse-checkout', 'list'],
    ['ls-tree', 'HEAD', '--', wikiTreeRoot],
  ])
  if (sparseFolders?.trim()) await includeInSparseCheckout(worktree)
  if (committed?.trim()) return { created: false, rootPath }
  const executor = createWorkspaceExecutor(location)
  const createdPaths = await executor.createMissing(worktreePath, { folders: folders.map(at), files })
  return { created: createdPaths.includes(wikiTreeRoot), rootPath }
}

/** Adds the wiki's folder to a sparse checkout, from which Git may have left it out. Call this only for sparse
 * checkouts: in a full one, older versions of Git would remove everything except the wiki. */
const includeInSparseCheckout = (worktree: LocatedPath) =>
  gitAt(worktree, ['sparse-checkout', 'add', wikiTreeRoot]).catch(() => {})
