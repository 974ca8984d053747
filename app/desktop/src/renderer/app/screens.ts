import { createEffect, createMemo, createSignal } from 'solid-js'
import type { PanelLayout } from '../shell/panel-layout.ts'

/** A page that replaces the task columns. */
export type Screen = 'quick-messages' | 'daily-summary' | 'wiki'

/** The task that the strike team page was opened for. */
export interface StrikeTeamContext {
  parentTaskId: string
  sessionTitle: string
  contextLabel: string
}

interface Options {
  layout: PanelLayout
  /** True in the stage environment, where the strike team preview is available. */
  isStage: () => boolean
  activeTaskId: () => string
}

/** Controls which page replaces the tasks. At most one is open. */
export function createScreens({ layout, isStage, activeTaskId }: Options) {
  const [open, setOpen] = createSignal<Screen>()
  const [requestedStrikeTeam, setStrikeTeam] = createSignal<StrikeTeamContext>()
  /** The page closes when another task or environment is selected. */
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
    /** Opens a page. If the page is already open, it closes and the tasks return. */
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
