/** The list of documents in a project's wiki, as a tree of folders and files. */
import { wikiRulesPath } from '@quillmere/domain/wiki-paths'
import type { ProjectWikiListing, WikiEntry } from '@quillmere/domain/wiki-records'
import { t } from '../text/t.ts'

export interface ProjectWikiState {
  /** The folders and documents in the repository. The page that explains how to write wiki documents is not
   * one of them: `treeEntries` adds it. */
  entries: WikiEntry[]
  /** All files that can be shown or that documents use, by path. The value is the file's version, which changes with
   * its content. */
  assets: Readonly<Record<string, string>>
  /** Path of the local copy of the repository, from which the main process reads the documents. */
  repositoryPath: string
  revision: string
  branches: string[]
  selectedBranch: string
  loading: boolean
  refreshing: boolean
  loaded: boolean
  needsBranchSelection: boolean
  error: string
}

export const emptyProjectWikiState: ProjectWikiState = Object.freeze({
  entries: [],
  assets: {},
  repositoryPath: '',
  revision: '',
  branches: [],
  selectedBranch: '',
  loading: false,
  refreshing: false,
  loaded: false,
  needsBranchSelection: false,
  error: '',
})

const rulesEntry: WikiEntry = Object.freeze({
  name: wikiRulesPath,
  path: wikiRulesPath,
  absolutePath: wikiRulesPath,
  type: 'file',
  depth: 0,
  readonly: true,
  virtual: true,
})

export const treeEntries = ({ entries }: ProjectWikiState): WikiEntry[] => [
  rulesEntry,
  ...entries.filter(({ path }) => path !== wikiRulesPath),
]

/** Returns the folders that contain a file, beginning with the top one: "a" and "a/b" for "a/b/c.md". */
export const parentDirectories = (path: string): string[] =>
  path
    .split('/')
    .slice(0, -1)
    .map((_, index, parts) => parts.slice(0, index + 1).join('/'))

export const visibleEntries = (entries: WikiEntry[], isExpanded: (folder: string) => boolean): WikiEntry[] =>
  entries.filter(({ path }) => parentDirectories(path).every(isExpanded))

/** Returns the names of the top folders. The agent gets them with each question, to know what the wiki contains. */
export function topLevelWikiDirectories(entries: WikiEntry[]): string[] {
  const names = entries
    .filter(({ type, depth }) => type === 'directory' || depth > 0)
    .map(({ path }) => path.split('/')[0]!)
  return [...new Set(names)].filter(Boolean).sort((left, right) => left.localeCompare(right))
}

/** Returns the new state after the documents have been listed. If a refresh has failed, the documents from before are
 * kept. */
export function applyProjectWikiResult(
  state: ProjectWikiState,
  listing: ProjectWikiListing,
  requested: { branch: string; refresh: boolean },
): ProjectWikiState {
  const { ok, branches, error } = listing
  const needsBranchSelection = listing.needsBranchSelection === true
  const keeps = requested.refresh && state.loaded && !needsBranchSelection
  const revision = needsBranchSelection ? '' : state.revision
  return {
    entries: ok ? listing.entries : keeps ? state.entries : [],
    assets: ok ? (listing.assets ?? {}) : state.assets,
    repositoryPath: listing.repositoryPath || state.repositoryPath,
    revision: ok ? (listing.revision ?? '') : revision,
    branches: ok || branches.length > 0 ? branches : state.branches,
    selectedBranch: needsBranchSelection
      ? ''
      : listing.selectedBranch || requested.branch || state.selectedBranch,
    loading: false,
    refreshing: false,
    loaded: true,
    needsBranchSelection,
    error: ok ? '' : error || t('wikiUnavailable'),
  }
}

/** Returns the paths of all files that the wiki can show. */
export const wikiFiles = (state: ProjectWikiState): ReadonlySet<string> => {
  const files = treeEntries(state).filter(({ type }) => type === 'file')
  return new Set([...files.map(({ path }) => path), ...Object.keys(state.assets)])
}

const indexPages = [/^index\.html?$/i, /^(index|readme)\.(md|markdown)$/i]

/** Returns the file to show for a path. For a folder, that is its index page. */
export function findWikiFile(files: ReadonlySet<string>, path: string): string | undefined {
  if (files.has(path)) return path
  const folder = path && `${path}/`
  const names = [...files].filter((file) => file.startsWith(folder)).map((file) => file.slice(folder.length))
  const [index] = indexPages.flatMap((page) => names.filter((name) => page.test(name)))
  if (index) return folder + index
  return path ? undefined : wikiRulesPath
}
