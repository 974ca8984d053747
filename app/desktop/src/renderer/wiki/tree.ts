/** Document tree of one project, without the state of its display. */
import { wikiRulesPath } from '@quillmere/domain/wiki-paths'
import type { ProjectWikiListing, WikiEntry } from '@quillmere/domain/wiki-records'
import { t } from '../text/t.ts'

export interface ProjectWikiState {
  /** Entries of the last listing, without the built-in rules. */
  entries: WikiEntry[]
  /** Versions of the files that can be shown or used by documents, by path. */
  assets: Readonly<Record<string, string>>
  /** Bare repository from which the main process reads. */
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

/** Returns the parent folders of a path, outermost first. */
export const parentDirectories = (path: string): string[] =>
  path
    .split('/')
    .slice(0, -1)
    .map((_, index, parts) => parts.slice(0, index + 1).join('/'))

export const visibleEntries = (entries: WikiEntry[], isExpanded: (folder: string) => boolean): WikiEntry[] =>
  entries.filter(({ path }) => parentDirectories(path).every(isExpanded))

/** Returns the names of the top-level folders, which are sent to the agent with each question. */
export function topLevelWikiDirectories(entries: WikiEntry[]): string[] {
  const names = entries
    .filter(({ type, depth }) => type === 'directory' || depth > 0)
    .map(({ path }) => path.split('/')[0]!)
  return [...new Set(names)].filter(Boolean).sort((left, right) => left.localeCompare(right))
}

/** Returns the state after a listing. If a refresh failed, the previous documents are kept. */
export function applyProjectWikiResult(
  state: ProjectWikiState,
  listing: ProjectWikiListing,
  asked: { branch: string; refresh: boolean },
): ProjectWikiState {
  const { ok, branches, error } = listing
  const needsBranchSelection = listing.needsBranchSelection === true
  const keeps = asked.refresh && state.loaded && !needsBranchSelection
  const revision = needsBranchSelection ? '' : state.revision
  return {
    entries: ok ? listing.entries : keeps ? state.entries : [],
    assets: ok ? (listing.assets ?? {}) : state.assets,
    repositoryPath: listing.repositoryPath || state.repositoryPath,
    revision: ok ? (listing.revision ?? '') : revision,
    branches: ok || branches.length > 0 ? branches : state.branches,
    selectedBranch: needsBranchSelection
      ? ''
      : listing.selectedBranch || asked.branch || state.selectedBranch,
    loading: false,
    refreshing: false,
    loaded: true,
    needsBranchSelection,
    error: ok ? '' : error || t('wikiUnavailable'),
  }
}

/** Returns the paths of all files that can be shown. */
export const wikiFiles = (state: ProjectWikiState): ReadonlySet<string> => {
  const files = treeEntries(state).filter(({ type }) => type === 'file')
  return new Set([...files.map(({ path }) => path), ...Object.keys(state.assets)])
}

const indexPages = [/^index\.html?$/i, /^(index|readme)\.(md|markdown)$/i]

/** Finds the file for a path: the file itself, or the index page of a folder. */
export function findWikiFile(files: ReadonlySet<string>, path: string): string | undefined {
  if (files.has(path)) return path
  const folder = path && `${path}/`
  const names = [...files].filter((file) => file.startsWith(folder)).map((file) => file.slice(folder.length))
  const [index] = indexPages.flatMap((page) => names.filter((name) => page.test(name)))
  if (index) return folder + index
  return path ? undefined : wikiRulesPath
}
