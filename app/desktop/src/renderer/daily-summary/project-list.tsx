import { Show } from 'solid-js'
import { t } from '../text/t.ts'
import { ForRecords } from '../ui/for-records.tsx'
import type { DailySummaryHealth, DailySummaryProject } from './records.ts'
import '../ui/card.css'

interface ProjectListProps {
  projects: readonly DailySummaryProject[]
  /** Returns the health of a project ("blocked", "watch" or "steady"), as stored in its newest summary. */
  healthOf: (projectId: string) => DailySummaryHealth | undefined
  selectedId: string
  onSelect: (projectId: string) => void
}

/** The list of projects, each with its health. The user selects the one whose summaries are shown. */
export const ProjectList = (props: ProjectListProps) => (
  <nav class="pane summary-projects" aria-label={t('dailySummarySidebarTitle')}>
    <h2 class="bar">{t('dailySummarySidebarTitle')}</h2>
    <div class="card-list">
      <ForRecords each={props.projects}>
        {(project) => (
          <button
            type="button"
            class="card"
            classList={{ active: project().id === props.selectedId }}
            aria-current={project().id === props.selectedId}
            onClick={() => props.onSelect(project().id)}
          >
            <Show when={props.healthOf(project().id)}>
              {(health) => <span class={`dot summary-health ${health()}`} />}
            </Show>
            <span class="cut name" title={project().name}>
              {project().name}
            </span>
            <span class="cut detail" title={project().repositoryLabel}>
              {project().repositoryLabel}
            </span>
            <span class="cut detail">
              {[
                `${t('projectMembers')}: ${project().members.length}`,
                formatHealth(props.healthOf(project().id)),
              ]
                .filter(Boolean)
                .join(' · ')}
            </span>
          </button>
        )}
      </ForRecords>
    </div>
  </nav>
)

function formatHealth(health: DailySummaryHealth | undefined): string {
  switch (health) {
    case undefined:
      return ''
    case 'steady':
      return t('dailySummaryHealthSteady')
    case 'blocked':
      return t('dailySummaryHealthBlocked')
    default:
      return t('dailySummaryHealthWatch')
  }
}
