import { createEffect, createMemo, createSignal } from 'solid-js'
import type { PanelLayout } from '../shell/panel-layout.ts'

/** A page that takes the place of the task columns. */
export type Screen = 'quick-messages' | 'daily-summary' | 'wiki'

/** What the strike team page was opened for. */
export interface StrikeTeamContext {
  parentTaskId: string
  sessionTitle: string
  contextLabel: string
}

interface Options {
  layout: PanelLayout
  /** The preview exists only where new things are tried. */
  isStage: () => boolean
  activeTaskId: () => string
}

/** Which page shows in place of the tasks. At most one does. */
export function createScreens({ layout, isStage, activeTaskId }: Options) {
  const [open, setOpen] = createSignal<Screen>()
  const [requestedStrikeTeam, setStrikeTeam] = createSignal<StrikeTeamContext>()
  /** Another task, or another environment, closes the page of this one. */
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
    /** Choosing the page that shows brings the tasks back. */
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
