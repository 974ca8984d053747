/** Where the user was in the wiki: the last project, its branch, and the document on each branch. */
import { createTickets } from '@quillmere/domain/order'
import {
  emptyWikiNavigationState,
  type WikiNavigationState,
  type WikiProjectNavigation,
} from '@quillmere/domain/wiki-chat'
import { wikiRulesPath } from '@quillmere/domain/wiki-paths'
import { createSignal, onCleanup } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'

const SAVE_DELAY_MS = 120

export type WikiModelChoice = Required<Pick<WikiProjectNavigation, 'model' | 'thinkingLevel' | 'selection'>>

/** Read from the main process once for each user; every change goes there. */
export function createWikiNavigation(userId: () => string) {
  const [state, setState] = createSignal(emptyWikiNavigationState())
  const tickets = createTickets()
  let timer: ReturnType<typeof setTimeout> | undefined
  let save: (() => void) | undefined

  /** Sends a change that still waits. */
  function flush(): void {
    clearTimeout(timer)
    save?.()
    save = undefined
  }
  onCleanup(flush)

  function commit(next: WikiNavigationState): void {
    setState(next)
    clearTimeout(timer)
    timer = setTimeout(flush, SAVE_DELAY_MS)
    // The user of this moment: another one may have signed in when it is sent.
    const user = userId()
    save = () =>
      void getBridge()
        ?.wiki.saveNavigationState({ userId: user, state: next })
        .catch(() => {})
  }

  const placeIn = (projectId: string): WikiProjectNavigation =>
    state().projects[projectId] ?? { branch: '', documentsByBranch: {} }

  const remember = (projectId: string, change: Partial<WikiProjectNavigation>) =>
    commit({
      ...state(),
      projects: { ...state().projects, [projectId]: { ...placeIn(projectId), ...change } },
    })

  return {
    state,
    placeIn,
    /** False when the answer came too late to count. */
    async load(): Promise<boolean> {
      flush()
      const isNewest = tickets.take()
      const user = userId()
      setState(emptyWikiNavigationState())
      const stored = await getBridge()
        ?.wiki.getNavigationState(user)
        .catch(() => undefined)
      if (!isNewest() || userId() !== user) return false
      setState(stored ?? emptyWikiNavigationState())
      return true
    },
    documentOn: (projectId: string, branch: string): string =>
      (branch && placeIn(projectId).documentsByBranch[branch]) || wikiRulesPath,
    openProject: (projectId: string): void => commit({ ...state(), lastProjectId: projectId }),
    openBranch: (projectId: string, branch: string): void => remember(projectId, { branch }),
    openDocument(projectId: string, branch: string, path: string): void {
      const { documentsByBranch } = placeIn(projectId)
      const documents = branch ? { ...documentsByBranch, [branch]: path } : documentsByBranch
      remember(projectId, { branch, documentsByBranch: documents })
    },
    rememberModel: (projectId: string, choice: WikiModelChoice): void => remember(projectId, choice),
  }
}
