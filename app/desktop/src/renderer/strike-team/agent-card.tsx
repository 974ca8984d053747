import Bot from 'lucide-solid/icons/bot'
import CircleCheck from 'lucide-solid/icons/circle-check'
import Cpu from 'lucide-solid/icons/cpu'
import Link from 'lucide-solid/icons/link'
import Timer from 'lucide-solid/icons/timer'
import TriangleExclamationPoint from 'lucide-solid/icons/triangle-exclamation-point'
import { For, Show } from 'solid-js'
import { t } from '../text/t.ts'
import { AGENT_PHASES, type StrikeTeamAgentCard } from './agents.ts'
import './agent-card.css'

/** Duration in milliseconds of the animation with which a card appears when the page opens. */
const ENTER_MS = 620
/** Delay in milliseconds between two cards, which appear one after another. */
const ENTER_STEP_MS = 72

interface AgentCardProps {
  agent: StrikeTeamAgentCard
  index: number
  isPageOpening: boolean
}

export function AgentCard(props: AgentCardProps) {
  const enterMs = props.isPageOpening ? ENTER_MS + ENTER_STEP_MS * props.index : 0
  const progress = () => `${props.agent.step}/${props.agent.totalSteps}`
  const isBlocked = () => props.agent.status === 'BLOCKED'
  const label = () => {
    const { id, role, model, status, action } = props.agent
    return [id, role, model, status, action, progress()].join(', ')
  }
  return (
    <article
      class={`agent-card ${props.agent.status.toLowerCase()}`}
      aria-label={label()}
      style={{ 'animation-delay': `${enterMs}ms` }}
    >
      <header>
        <Bot size={16} />
        <span>{props.agent.id}</span>
        <span class="agent-status">{props.agent.status}</span>
        <span class="agent-elapsed">
          <Timer size={12} />
          {props.agent.elapsed}
        </span>
      </header>
      <div>
        <h3 class="cut" title={props.agent.role}>
          {props.agent.role}
        </h3>
        <p class="agent-detail">
          <Cpu size={12} />
          <span class="cut" title={props.agent.model}>
            {props.agent.model}
          </span>
        </p>
      </div>
      <div class="agent-work">
        <h4>{t('strikeTeamCurrentAction')}</h4>
        <p title={props.agent.action}>{props.agent.action}</p>
        <p class="agent-detail">
          <span class="cut" title={props.agent.latest}>
            {props.agent.latest}
          </span>
          <time>{props.agent.updatedAt}</time>
        </p>
      </div>
      <Phase agent={props.agent} label={`${props.agent.phase}, ${progress()}`} />
      <Show when={props.agent.dependency}>
        <p class="agent-detail agent-dependency">
          {isBlocked() ? <TriangleExclamationPoint size={12} /> : <Link size={12} />}
          <span>{t(isBlocked() ? 'strikeTeamNeedsAction' : 'strikeTeamWaitingFor')}</span>
          <span class="cut">{props.agent.dependency}</span>
        </p>
      </Show>
      <Show when={props.agent.evidence}>
        <p class="agent-detail">
          <CircleCheck size={12} />
          <span>{t('strikeTeamEvidence')}</span>
          <span class="cut">{props.agent.evidence}</span>
        </p>
      </Show>
    </article>
  )
}

function Phase(props: { agent: StrikeTeamAgentCard; label: string }) {
  const reached = () => AGENT_PHASES.indexOf(props.agent.phase)
  return (
    <div class="agent-phase" role="img" aria-label={props.label}>
      <p class="agent-detail">
        <span>{props.agent.phase}</span>
        <span>
          {props.agent.step} / {props.agent.totalSteps} {t('strikeTeamSteps')}
        </span>
      </p>
      <div class="agent-track">
        <For each={AGENT_PHASES}>
          {(_, index) => <span classList={{ done: index() < reached(), now: index() === reached() }} />}
        </For>
      </div>
    </div>
  )
}
