import { wikiTreeRoot } from '@quillmere/domain/wiki-paths'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { askGit } from '../git/ask.ts'
import { gitAt } from '../git/run.ts'
import { type Place, workspacePathJoin } from '../location.ts'
import { defaultDesignIndex, defaultDiscussIndex } from './index-pages.ts'
import { defaultWikiScript } from './script.ts'
import { defaultWikiStyles } from './styles.ts'
import { defaultWorklogReadme } from './worklog-readme.ts'

const folders = ['worklog', 'design', 'discuss', 'assets/styles', 'assets/scripts', 'assets/images']

/** Gives a worktree the project's document tree. Only what is missing is written. */
export async function ensureTaskWiki(
  location: WorkspaceLocation,
  worktreePath: string,
  language: string,
): Promise<{ created: boolean; rootPath: string }> {
  const at = (path: string) => `${wikiTreeRoot}/${path}`
  const files = [
    { path: at('worklog/README.md'), contents: defaultWorklogReadme(language) },
    // Older projects introduce a section by a README in place of a page.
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
  await includeInSparseCheckout({ location, path: worktreePath })
  const executor = createWorkspaceExecutor(location)
  const made = await executor.createMissing(worktreePath, { folders: folders.map(at), files })
  return {
    created: made.includes(wikiTreeRoot),
    rootPath: workspacePathJoin(location, worktreePath, wikiTreeRoot),
  }
}

/** A sparse checkout lacks the tree, and pages made anew would take the place of the project's own. Where all files are
 * checked out, an older Git would leave nothing but the tree. */
async function includeInSparseCheckout(worktree: Place): Promise<void> {
  const [chosen] = await askGit(worktree, [['sparse-checkout', 'list']])
  if (chosen?.trim()) await gitAt(worktree, ['sparse-checkout', 'add', wikiTreeRoot]).catch(() => {})
}
