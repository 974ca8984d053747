import { createEffect, createMemo, createSignal } from 'solid-js'
import type { PanelLayout } from '../shell/panel-layout.ts'

/** The pages that replace the task list and the selected task. */
export type Screen = 'quick-messages' | 'daily-summary' | 'wiki'

/** The task whose strike team page is open. The page is a preview of several agents working on one task. */
export interface StrikeTeamContext {
  parentTaskId: string
  sessionTitle: string
  contextLabel: string
}

interface Options {
  layout: PanelLayout
  /** True if the application is connected to the staging environment. The strike team page (several agents work on
   * one task) is a preview that exists only there. */
  isStage: () => boolean
  activeTaskId: () => string
}

/** Tracks which page is open instead of the task list and the selected task. Only one can be open at a time. */
export function createScreens({ layout, isStage, activeTaskId }: Options) {
  const [open, setOpen] = createSignal<Screen>()
  const [requestedStrikeTeam, setStrikeTeam] = createSignal<StrikeTeamContext>()
  /** The task of the open strike team page. Becomes undefined, which closes the page, when the user selects another
   * task or leaves the staging environment. */
  const strikeTeam = createMemo(() => {
    const context = requestedStrikeTeam()
    return context && isStage() && context.parentTaskId === activeTaskId() ? context : undefined
  })
  createEffect(() => {
    if (requestedStrikeTeam() && !strikeTeam()) setStrikeTeam()
  })
  createEffect(() => {
    if (open()) layout.setProjectCollapsed(true)
  })

  const close = () => {
    setOpen()
    setStrikeTeam()
  }
  return {
    open,
    isOpen: (screen: Screen) => open() === screen,
    toggle(screen: Screen): void {
      const next = open() === screen ? undefined : screen
      setStrikeTeam()
      setOpen(next)
    },
    close,
    strikeTeam,
    openStrikeTeam(context: StrikeTeamContext): void {
      setOpen()
      setStrikeTeam(context)
    },
    closeStrikeTeam: () => setStrikeTeam(),
  }
}
