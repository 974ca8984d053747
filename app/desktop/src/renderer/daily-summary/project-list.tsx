import { t } from '../text/t.ts'
import { ForRecords } from '../ui/for-records.tsx'
import type { DailySummaryHealth, DailySummaryProject } from './records.ts'
import '../ui/card.css'

interface ProjectListProps {
  projects: readonly DailySummaryProject[]
  selectedId: string
  onSelect: (projectId: string) => void
}

/** The projects with how they are. */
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
            <span class={`dot summary-health ${project().health}`} />
            <span class="cut name" title={project().name}>
              {project().name}
            </span>
            <span class="cut detail" title={project().repositoryLabel}>
              {project().repositoryLabel}
            </span>
            <span class="cut detail">
              {`${project().members.length} ${t('projectMembers')} · ${formatHealth(project().health)}`}
            </span>
          </button>
        )}
      </ForRecords>
    </div>
  </nav>
)

function formatHealth(health: DailySummaryHealth): string {
  switch (health) {
    case 'steady':
      return t('dailySummaryHealthSteady')
    case 'blocked':
      return t('dailySummaryHealthBlocked')
    default:
      return t('dailySummaryHealthWatch')
  }
}
