import { For } from 'solid-js'
import { t } from '../../text/t.ts'
import type { DailySummaryModuleProgress, DailySummaryModuleWorkItem } from '../records.ts'
import { formatLatestActivity } from '../times.ts'
import { detailStatusLabel } from './labels.ts'
import { CompactMetric, SectionHeading, TodoRiskFact } from './parts.tsx'

const HEADING_ID = 'daily-summary-module-progress-title'

export const ModuleProgressSection = (props: { rows: readonly DailySummaryModuleProgress[] }) => (
  <section aria-labelledby={HEADING_ID}>
    <SectionHeading
      id={HEADING_ID}
      title={t('dailySummaryModuleProgress')}
      meta={t('dailySummaryPeriodWorkAndRisk')}
    />
    <For each={props.rows} fallback={<p class="report-nothing">{t('dailySummaryNoModuleProgress')}</p>}>
      {(row) => <ModuleProgressItem row={row} />}
    </For>
  </section>
)

const ModuleProgressItem = (props: { row: DailySummaryModuleProgress }) => (
  <article class="panel module">
    <header>
      <div>
        <h3>{props.row.module || t('dailySummaryUncategorized')}</h3>
        <small>{`${t('dailySummaryLatestActivity')}: ${formatLatestActivity(props.row.latestAt)}`}</small>
      </div>
      <CompactMetric label={t('dailySummaryPeriodWorkItems')} value={props.row.workItems.length} />
      <CompactMetric label={t('dailySummaryActiveTasks')} value={props.row.activeTasks} />
      <CompactMetric
        label={t('dailySummaryOpenTodos')}
        value={props.row.openTodos}
        isRisk={props.row.blockedTodos > 0}
      />
    </header>
    <div class="facts">
      <h4>{t('dailySummaryPeriodProgress')}</h4>
      <For
        each={props.row.workItems}
        fallback={<p class="nothing">{t('dailySummaryNoVerifiedPeriodProgress')}</p>}
      >
        {(item) => <ModuleWorkFact item={item} />}
      </For>
    </div>
    <div class="facts">
      <h4>{t('dailySummaryRisksAndBacklog')}</h4>
      <For each={props.row.risks} fallback={<p class="nothing good">{t('dailySummaryNoOpenRisk')}</p>}>
        {(risk) => <TodoRiskFact risk={risk} />}
      </For>
    </div>
  </article>
)

function ModuleWorkFact(props: { item: DailySummaryModuleWorkItem }) {
  const isDone = () => props.item.status === 'finished' || props.item.status === 'resolved'
  const details = () => {
    const { changedFiles, additions, deletions, detail, updatedAt } = props.item
    const changes = changedFiles
      ? [`${changedFiles} ${t('dailySummaryChangedFiles')}`, `+${additions}/-${deletions}`]
      : []
    return [detailStatusLabel(props.item), ...changes, detail, formatLatestActivity(updatedAt)]
  }
  return (
    <div class="fact">
      <span class="dot work-dot" classList={{ done: isDone() }} />
      <b>{props.item.title}</b>
      <p>{details().filter(Boolean).join(' · ')}</p>
    </div>
  )
}
