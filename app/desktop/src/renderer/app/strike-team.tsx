import { onCleanup } from 'solid-js'
import { DEFAULT_AGENT_SELECTION_V2 } from '../models/lookup.ts'
import { StrikeTeamPage } from '../strike-team/strike-team-page.tsx'
import { requestComposerFocus } from '../ui/composer-focus.ts'
import { useEscapeClose } from '../ui/escape.ts'
import type { AppStore } from './app-store.ts'
import type { StrikeTeamContext } from './screens.ts'

/** The strike team page of a task: a preview of several agents working on one task. It replaces everything else in
 * the window. */
export function StrikeTeam({ app, context }: { app: AppStore; context: StrikeTeamContext }) {
  const { screens, models, dialogs } = app
  useEscapeClose(() => true, screens.closeStrikeTeam)
  // Focus the composer only after this page has been removed from the window. Removing the page moves the focus, which
  // would cancel an earlier request to focus the composer.
  onCleanup(() => queueMicrotask(requestComposerFocus))
  return (
    <StrikeTeamPage
      {...context}
      selection={DEFAULT_AGENT_SELECTION_V2}
      models={models.known()}
      onOpenCustomModelSettings={() => dialogs.openSettings('models')}
      onClose={screens.closeStrikeTeam}
    />
  )
}
