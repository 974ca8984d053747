import ArrowRight from 'lucide-solid/icons/arrow-right'
import X from 'lucide-solid/icons/x'
import { createEffect, For, Show } from 'solid-js'
import { t } from '../text/t.ts'
import { Dialog } from '../ui/dialog.tsx'
import { STRIKE_TEAM_ACTIVITY_LOG_LIMIT, type StrikeTeamActivityEntry } from './activity.ts'
import './activity-log.css'

interface ActivityLogProps {
  open: boolean
  sessionTitle: string
  activity: StrikeTeamActivityEntry[]
  onClose: () => void
}

/** A dialog with the messages between the user's main model and the agents of the team, up to a maximum number. */
export const ActivityLog = (props: ActivityLogProps) => (
  <Dialog open={props.open} onClose={props.onClose} labelledBy="activity-log-title" class="activity-log">
    <LogContent {...props} />
  </Dialog>
)

function LogContent(props: ActivityLogProps) {
  let scroller!: HTMLDivElement
  const entries = () => props.activity.slice(-STRIKE_TEAM_ACTIVITY_LOG_LIMIT)
  createEffect(() => {
    if (entries().length) scroller.scrollTop = scroller.scrollHeight
  })
  return (
    <>
      <header class="dialog-head">
        <div>
          <p class="message cut">{props.sessionTitle}</p>
          <h2 id="activity-log-title">{t('strikeTeamActivityLog')}</h2>
        </div>
        <span class="message">
          {t('strikeTeamActivityShowingLatest')} {entries().length}/{props.activity.length}{' '}
          {t('strikeTeamActivityEntries')}
        </span>
        <button
          type="button"
          class="icon-button"
          title={t('close')}
          aria-label={t('close')}
          data-autofocus
          onClick={() => props.onClose()}
        >
          <X size={16} />
        </button>
      </header>
      <div ref={scroller} class="activity-rows">
        <Show when={entries().length} fallback={<p class="list-empty">{t('strikeTeamNoActivity')}</p>}>
          <table aria-label={t('strikeTeamActivityLog')}>
            <thead>
              <tr>
                <th scope="col">{t('strikeTeamActivityTime')}</th>
                <th scope="col">{t('strikeTeamActivityType')}</th>
                <th scope="col">{t('strikeTeamActivityRoute')}</th>
                <th scope="col">{t('strikeTeamActivityContent')}</th>
              </tr>
            </thead>
            <tbody>
              <For each={entries()}>
                {(entry) => (
                  <tr>
                    <td>{entry.createdAt}</td>
                    <td>
                      <span class={`tag ${entry.kind === 'directive' ? 'accent' : 'success'}`}>
                        {t(entry.kind === 'directive' ? 'strikeTeamDirective' : 'strikeTeamFeedback')}
                      </span>
                    </td>
                    <td>
                      <Route entry={entry} />
                    </td>
                    <td class="selectable">{entry.body}</td>
                  </tr>
                )}
              </For>
            </tbody>
          </table>
        </Show>
      </div>
    </>
  )
}

/** Shows who sent a message to whom. */
export const Route = (props: { entry: StrikeTeamActivityEntry }) => (
  <span class="activity-route">
    <Actor name={props.entry.source} />
    <ArrowRight size={12} />
    <Actor name={props.entry.target} />
  </span>
)

const Actor = (props: { name: string }) => (
  <span classList={{ 'main-actor': props.name === 'MAIN' }}>
    {props.name === 'MAIN' ? t('strikeTeamMainModel') : props.name}
  </span>
)
