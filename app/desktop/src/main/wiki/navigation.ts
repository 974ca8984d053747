/** Stores which project each user last opened in the wiki, and the last document on each branch. */
import { isRecord } from '@quillmere/domain/checks'
import {
  emptyWikiNavigationState,
  WIKI_NAVIGATION_SCHEMA_VERSION,
  type WikiNavigationState,
  type WikiProjectNavigation,
} from '@quillmere/domain/wiki-chat'
import { storedSelection, trimmedText } from './fields.ts'
import { navigationPath, readRecord, writeRecord } from './files.ts'

export const readWikiNavigationState = async (userId: string): Promise<WikiNavigationState> =>
  normalizeWikiNavigationState(await readRecord(navigationPath(userId)))

export const writeWikiNavigationState = (userId: string, state: unknown): Promise<void> =>
  writeRecord(navigationPath(userId), normalizeWikiNavigationState(state))

function normalizeWikiNavigationState(value: unknown): WikiNavigationState {
  if (!isRecord(value)) return emptyWikiNavigationState()
  const projects = Object.entries(isRecord(value.projects) ? value.projects : {}).flatMap(([id, entry]) =>
    id && isRecord(entry) ? [[id, projectNavigation(entry)] as const] : [],
  )
  return {
    schemaVersion: WIKI_NAVIGATION_SCHEMA_VERSION,
    lastProjectId: trimmedText(value.lastProjectId),
    projects: Object.fromEntries(projects),
  }
}

function projectNavigation(entry: Record<string, unknown>): WikiProjectNavigation {
  const documents = Object.entries(isRecord(entry.documentsByBranch) ? entry.documentsByBranch : {})
  return {
    branch: trimmedText(entry.branch),
    documentsByBranch: Object.fromEntries(
      documents
        .map(([branch, path]) => [branch, trimmedText(path)] as const)
        .filter(([branch, path]) => branch && path),
    ),
    model: trimmedText(entry.model) || undefined,
    thinkingLevel: trimmedText(entry.thinkingLevel) || undefined,
    selection: storedSelection(entry),
  }
}
