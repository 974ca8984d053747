import type { AgentTurnRuntimeState } from '@quillmere/domain/agent-turn'
import ChevronDown from 'lucide-solid/icons/chevron-down'
import ChevronUp from 'lucide-solid/icons/chevron-up'
import { createEffect, createMemo, createSignal, onCleanup, Show } from 'solid-js'
import { exactLabel } from '../lib/exact-label.ts'
import { t } from '../text/t.ts'
import { exactText } from '../ui/exact-text.tsx'
import { agentTurnElapsedMs, buildAgentTurnProgressViewModel } from './turn-display.ts'
import { TurnProgressDetails } from './turn-progress-details.tsx'
import { formatTimerDuration, phaseLabel, primaryLabel } from './turn-progress-texts.ts'
import './turn-progress-bar.css'

/** What a turn is doing in one line, with everything that its agents did on demand. */
export function AgentTurnProgressBar(props: { state: AgentTurnRuntimeState }) {
  const turn = createMemo(() => buildAgentTurnProgressViewModel(props.state))
  const now = createTurnClock(turn)
  const [expanded, setExpanded] = createSignal(false)
  const elapsed = () => formatTimerDuration(agentTurnElapsedMs(props.state, now()))
  const progress = createMemo(() => {
    const { active, activities, mode } = turn()
    return (active && activities.at(-1)?.message) || phaseLabel(mode)
  })
  const toggleLabel = () => t(expanded() ? 'agentTurnCollapse' : 'agentTurnExpand')

  return (
    <section
      class={`turn-progress mode-${turn().mode}`}
      classList={{ active: turn().active, expanded: expanded() }}
    >
      <div class="turn-summary">
        <span class="dot" />
        {/* All else changes too often to be read out. */}
        <span class="hidden-text" role="status">
          {`${primaryLabel(turn().mode)} ${phaseLabel(turn().mode)}`}
        </span>
        <strong aria-hidden="true">{primaryLabel(turn().mode)}</strong>
        <Show when={progress()} keyed fallback={<span class="turn-text" />}>
          {(text) => (
            <span class="turn-text cut" title={exactLabel(text)}>
              {exactText(text)}
            </span>
          )}
        </Show>
        <Show when={turn().collaboratorCount}>
          <Show
            when={turn().failedCollaboratorCount}
            fallback={
              <span class="tag accent cut">
                {t('agentTurnCollaboratorCount', { count: turn().collaboratorCount })}
              </span>
            }
          >
            <span class="tag danger cut">
              {t('agentTurnCollaboratorFailureCount', { count: turn().failedCollaboratorCount })}
            </span>
          </Show>
        </Show>
        <span
          role="timer"
          title={t('agentTurnElapsed', { duration: elapsed() })}
          aria-label={t('agentTurnElapsed', { duration: elapsed() })}
        >
          {elapsed()}
        </span>
        <button
          type="button"
          class="icon-button small"
          title={toggleLabel()}
          aria-label={toggleLabel()}
          aria-expanded={expanded()}
          onClick={() => setExpanded((open) => !open)}
        >
          <Show when={expanded()} fallback={<ChevronUp size={16} />}>
            <ChevronDown size={16} />
          </Show>
        </button>
      </div>
      <Show when={expanded()}>
        <TurnProgressDetails state={props.state} turn={turn()} now={now()} />
      </Show>
    </section>
  )
}

/** Ticks while the turn is active, and then stands at its last change. */
function createTurnClock(turn: () => { active: boolean; updatedAt: number }) {
  const [now, setNow] = createSignal(Date.now())
  const active = createMemo(() => turn().active)
  createEffect(() => {
    if (!active()) {
      setNow(turn().updatedAt)
      return
    }
    setNow(Date.now())
    const timer = setInterval(() => setNow(Date.now()), 1000)
    onCleanup(() => clearInterval(timer))
  })
  return now
}
