import Activity from 'lucide-solid/icons/activity'
import FileDiff from 'lucide-solid/icons/file-diff'
import Files from 'lucide-solid/icons/files'
import GitCommitHorizontal from 'lucide-solid/icons/git-commit-horizontal'
import ListTodo from 'lucide-solid/icons/list-todo'
import Users from 'lucide-solid/icons/users'
import { type Component, For } from 'solid-js'
import { t } from '../../text/t.ts'
import type { DailySummaryAnalytics, DailySummaryHistoryItem } from '../records.ts'
import { formatLatestActivity } from '../times.ts'
import { ActivityTrend, ChangeTypeBars, TaskTodoDonut } from './charts.tsx'
import { formatNumber } from './labels.ts'
import { CodeChanges, MemberCell, PanelHeading, SectionHeading } from './parts.tsx'

const HEADING_ID = 'daily-summary-overview-title'

export const OverviewSection = (props: { summary: DailySummaryHistoryItem }) => (
  <section aria-labelledby={HEADING_ID}>
    <SectionHeading
      id={HEADING_ID}
      title={t('dailySummaryProjectProgressOverview')}
      meta={t('dailySummarySevenDayWindow')}
    />
    <p class="report-body">{props.summary.body}</p>
    <For each={props.summary.omissions}>{(text) => <p class="message warning">{text}</p>}</For>
    <KeyFigures totals={props.summary.analytics.totals} />
    <div class="charts">
      <TaskTodoDonut analytics={props.summary.analytics} />
      <ActivityTrend points={props.summary.analytics.activity} />
      <ChangeTypeBars changeTypes={props.summary.analytics.changeTypes} />
    </div>
    <div class="narratives">
      <NarrativeList title={t('dailySummaryKeyCompleted')} items={props.summary.completed} tone="completed" />
      <NarrativeList title={t('dailySummaryRisks')} items={props.summary.risks} tone="risks" />
      <NarrativeList title={t('dailySummaryNext')} items={props.summary.next} tone="next" />
    </div>
    <CodeContributionTable analytics={props.summary.analytics} />
  </section>
)

const KeyFigures = (props: { totals: DailySummaryAnalytics['totals'] }) => (
  <dl class="key-figures">
    <SummaryMetric
      icon={Activity}
      label={t('dailySummaryActiveTasks')}
      value={formatNumber(props.totals.activeTasks)}
    />
    <SummaryMetric
      icon={ListTodo}
      label={t('dailySummaryOpenTodos')}
      value={formatNumber(props.totals.openTodos)}
    />
    <SummaryMetric
      icon={GitCommitHorizontal}
      label={t('dailySummaryCommits')}
      value={formatNumber(props.totals.commits)}
    />
    <SummaryMetric
      icon={Files}
      label={t('dailySummaryChangedFiles')}
      value={formatNumber(props.totals.changedFiles)}
    />
    <SummaryMetric
      icon={Users}
      label={t('dailySummaryContributors')}
      value={formatNumber(props.totals.contributors)}
    />
    <SummaryMetric
      icon={FileDiff}
      label={t('dailySummaryCodeChanges')}
      value={`+${formatNumber(props.totals.additions)} / -${formatNumber(props.totals.deletions)}`}
    />
  </dl>
)

const SummaryMetric = (props: { icon: Component<{ size: number }>; label: string; value: string }) => (
  <div>
    <props.icon size={16} />
    <dt>{props.label}</dt>
    <dd>{props.value}</dd>
  </div>
)

const NarrativeList = (props: { title: string; items: readonly string[]; tone: string }) => (
  <section class={`panel narrative ${props.tone}`}>
    <PanelHeading title={props.title} />
    <For each={props.items} fallback={<p class="nothing">{t('dailySummaryNoItems')}</p>}>
      {(item) => <p class="narrative-item">{item}</p>}
    </For>
  </section>
)

const CodeContributionTable = (props: { analytics: DailySummaryAnalytics }) => (
  <section class="panel contributions">
    <PanelHeading title={t('dailySummaryMemberCodeContribution')}>
      {`${t('projectMembers')}: ${props.analytics.codeContributions.length}`}
    </PanelHeading>
    <table>
      <thead>
        <tr>
          <th>{t('dailySummaryContributor')}</th>
          <th class="figure">{t('dailySummaryCommits')}</th>
          <th class="figure">{t('dailySummaryChangedFiles')}</th>
          <th class="figure">{t('dailySummaryCodeChanges')}</th>
          <th class="figure">{t('dailySummaryLatestActivity')}</th>
        </tr>
      </thead>
      <tbody>
        <For each={props.analytics.codeContributions}>
          {(row) => (
            <tr>
              <td>
                <MemberCell {...row} />
              </td>
              <td class="figure">{formatNumber(row.commitCount)}</td>
              <td class="figure">{formatNumber(row.changedFiles)}</td>
              <td class="figure">
                <CodeChanges {...row} />
              </td>
              <td class="figure">
                <time dateTime={row.latestAt}>{formatLatestActivity(row.latestAt)}</time>
              </td>
            </tr>
          )}
        </For>
      </tbody>
    </table>
  </section>
)
