import type { AgentModelOption } from '@quillmere/domain/catalog'
import type { AgentRuntimeRegistry } from '@quillmere/domain/registry'
import type { AgentSelection } from '@quillmere/domain/selection'
import { t } from '../text/t.ts'

export interface StrikeTeamPageProps {
  /** The task that the team belongs to. Another one needs another page. */
  parentTaskId: string
  sessionTitle: string
  contextLabel: string
  /** The model that coordinates the team, and the first one of a new role. */
  selection: AgentSelection
  customModels: readonly AgentModelOption[]
  modelRegistry: AgentRuntimeRegistry
  onOpenCustomModelSettings: () => void
  onClose: () => void
}

/** A preview of a team of agents that works on one task. Nothing of it reaches an agent or the cloud. */
export function StrikeTeamPage(props: StrikeTeamPageProps) {
  return (
    <section class="strike-team" aria-label={t('strikeTeamMode')}>
      <button type="button" class="button" onClick={() => props.onClose()}>
        {t('strikeTeamBack')}
      </button>
    </section>
  )
}
