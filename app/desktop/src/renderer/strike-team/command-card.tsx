import ArrowLeft from 'lucide-solid/icons/arrow-left'
import Check from 'lucide-solid/icons/check'
import ChevronDown from 'lucide-solid/icons/chevron-down'
import ChevronUp from 'lucide-solid/icons/chevron-up'
import GitBranch from 'lucide-solid/icons/git-branch'
import List from 'lucide-solid/icons/list'
import Plus from 'lucide-solid/icons/plus'
import Send from 'lucide-solid/icons/send'
import Users from 'lucide-solid/icons/users'
import { type Component, createEffect, createSignal, For, type JSX, on, Show } from 'solid-js'
import { t } from '../text/t.ts'
import type { StrikeTeamActivityEntry } from './activity.ts'
import { Route } from './activity-log.tsx'
import { rolePresetLabel } from './roles.ts'
import type { StrikeTeam } from './team.ts'
import './command-card.css'

interface CommandCardProps {
  team: StrikeTeam
  coordinatorModel: string
  position: JSX.CSSProperties
  onAddRole: () => void
  onOpenLog: () => void
  onClose: () => void
}

export const CommandCard = (props: CommandCardProps) => (
  <article class="command-card" style={props.position}>
    <header>
      <IconButton icon={ArrowLeft} label={t('strikeTeamBack')} onClick={props.onClose} />
      <h2>{t('strikeTeamCommandCenter')}</h2>
      <span class="message cut">{props.coordinatorModel}</span>
    </header>
    <Objective text={props.team.currentObjective()} />
    <div class="command-panels">
      <section aria-label={t('strikeTeamRoles')}>
        <header>
          <Users size={14} />
          <h3>ROLES</h3>
          <span class="message">{props.team.roles().length}</span>
          <IconButton icon={Plus} label={t('strikeTeamAddRole')} onClick={props.onAddRole} />
        </header>
        <ul>
          <For each={props.team.roles()}>
            {(role) => (
              <li title={role.instructions}>
                <span class="message">{role.id}</span>
                <span class="cut">{role.name}</span>
                <span class="message cut">
                  {rolePresetLabel(role.presetId)} · {props.team.roleModelLabel(role.selection)}
                </span>
              </li>
            )}
          </For>
        </ul>
      </section>
      <section aria-label={t('strikeTeamLatestActivity')}>
        <header>
          <GitBranch size={14} />
          <h3>LATEST ACTIVITY</h3>
          <IconButton icon={List} label={t('strikeTeamOpenActivityLog')} onClick={props.onOpenLog} />
        </header>
        <LatestActivity
          label={t('strikeTeamLatestDirective')}
          entry={props.team.latestDirective()}
          empty={t('strikeTeamNoDirective')}
        />
        <LatestActivity
          label={t('strikeTeamLatestFeedback')}
          entry={props.team.latestFeedback()}
          empty={t('strikeTeamNoFeedback')}
        />
      </section>
    </div>
    <TeamFigures team={props.team} />
    <Composer team={props.team} />
  </article>
)

interface IconButtonProps {
  icon: Component<{ size: number }>
  label: string
  onClick: () => void
}

const IconButton = (props: IconButtonProps) => (
  <button
    type="button"
    class="icon-button small"
    title={props.label}
    aria-label={props.label}
    onClick={() => props.onClick()}
  >
    <props.icon size={16} />
  </button>
)

function Objective(props: { text: string }) {
  const [expanded, setExpanded] = createSignal(false)
  createEffect(
    on(
      () => props.text,
      () => setExpanded(false),
      { defer: true },
    ),
  )
  const label = () => t(expanded() ? 'strikeTeamCollapseObjective' : 'strikeTeamExpandObjective')
  return (
    <div class="command-objective">
      <h3>{t('strikeTeamCurrentObjective')}</h3>
      <button
        type="button"
        title={label()}
        aria-label={label()}
        aria-expanded={expanded()}
        onClick={() => setExpanded(!expanded())}
      >
        <span>{props.text}</span>
        <Show when={expanded()} fallback={<ChevronDown size={14} />}>
          <ChevronUp size={14} />
        </Show>
      </button>
    </div>
  )
}

interface LatestActivityProps {
  label: string
  entry?: StrikeTeamActivityEntry
  empty: string
}

const LatestActivity = (props: LatestActivityProps) => (
  <div class="latest-activity">
    <h4>
      {props.label}
      <time>{props.entry?.createdAt ?? '--:--'}</time>
    </h4>
    <Show when={props.entry} fallback={<p class="message">{props.empty}</p>}>
      {(entry) => (
        <>
          <Route entry={entry()} />
          <p class="selectable">{entry().body}</p>
        </>
      )}
    </Show>
  </div>
)

function TeamFigures(props: { team: StrikeTeam }) {
  const count = () => props.team.agents().length
  const done = () => props.team.completedAgentCount()
  return (
    <footer>
      <span>{count()} AGENTS</span>
      <span>
        {done()} / {count()} TERMINAL
      </span>
      <time>{props.team.activity().at(-1)?.createdAt ?? '--:--'}</time>
      <div class="completion-gate">
        {t('strikeTeamCompletionGate')}
        <div>
          <div style={{ width: `${(done() / Math.max(count(), 1)) * 100}%` }} />
        </div>
      </div>
    </footer>
  )
}

function Composer(props: { team: StrikeTeam }) {
  const [draft, setDraft] = createSignal('')
  const submit = (event: Event) => {
    event.preventDefault()
    const text = draft().trim()
    if (!text) return
    props.team.submitObjective(text)
    setDraft('')
  }
  return (
    <form onSubmit={submit}>
      <h3>{t('strikeTeamDirectiveInput')}</h3>
      <textarea
        class="input"
        rows={1}
        placeholder={t('strikeTeamObjectivePlaceholder')}
        aria-label={t('strikeTeamObjectivePlaceholder')}
        value={draft()}
        onInput={(event) => setDraft(event.currentTarget.value)}
        onKeyDown={(event) => {
          if (event.key === 'Enter' && !event.shiftKey && !event.isComposing) submit(event)
        }}
      />
      <button
        type="submit"
        class="button main"
        title={t('strikeTeamSendObjective')}
        aria-label={t('strikeTeamSendObjective')}
        aria-disabled={!draft().trim()}
      >
        <Show when={props.team.hasNewObjective()} fallback={<Send size={16} />}>
          <Check size={16} />
        </Show>
      </button>
    </form>
  )
}
