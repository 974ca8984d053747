import { createMemo, For, type JSX, Show } from 'solid-js'
import { t } from '../../text/t.ts'
import type { DailySummaryActivityPoint, DailySummaryAnalytics, DailySummaryChangeTypes } from '../records.ts'
import { formatActivityDay, formatActivityLabel } from '../times.ts'
import { type Arc, createDonutArcs, createTrend, DONUT, TREND, type TrendTone } from './geometry.ts'
import { PanelHeading } from './parts.tsx'

/** A ring-shaped chart that compares the number of open tasks with the number of open todos. */
export function TaskTodoDonut(props: { analytics: DailySummaryAnalytics }) {
  const items = createMemo(() => {
    const { activeTasks, openTodos } = props.analytics.totals
    const [tasks, todos] = createDonutArcs([activeTasks, openTodos])
    return [
      { tone: 'task', label: t('dailySummaryActiveTasks'), value: activeTasks, arc: tasks! },
      { tone: 'todo', label: t('dailySummaryOpenTodos'), value: openTodos, arc: todos! },
    ]
  })
  const total = () => props.analytics.totals.activeTasks + props.analytics.totals.openTodos
  return (
    <section class="panel donut">
      <PanelHeading title={t('dailySummaryTasksAndTodos')}>{t('dailySummaryCurrentOpenItems')}</PanelHeading>
      <div>
        <svg
          viewBox={`0 0 ${DONUT.size} ${DONUT.size}`}
          role="img"
          aria-label={t('dailySummaryTasksAndTodos')}
        >
          <Ring class="track" />
          <For each={items()}>
            {({ tone, label, value, arc }) => (
              <Ring class={tone} arc={arc}>
                <title>{`${label}: ${value}`}</title>
              </Ring>
            )}
          </For>
          <text class="total" x="60" y="57">
            {total()}
          </text>
          <text x="60" y="73">
            {t('dailySummaryOpenItems')}
          </text>
        </svg>
        <dl>
          <For each={items()}>
            {({ tone, label, value }) => (
              <div>
                <dt class={`legend ${tone}`}>{label}</dt>
                <dd>{value}</dd>
              </div>
            )}
          </For>
        </dl>
      </div>
    </section>
  )
}

const Ring = (props: { class: string; arc?: Arc; children?: JSX.Element }) => (
  <circle
    class={props.class}
    cx={DONUT.size / 2}
    cy={DONUT.size / 2}
    r={DONUT.radius}
    fill="none"
    stroke-width={DONUT.width}
    stroke-dasharray={props.arc && `${props.arc.length} ${props.arc.rest}`}
    stroke-dashoffset={props.arc && -props.arc.offset}
    // With a round end, even an empty arc would be visible as a dot.
    stroke-linecap={props.arc?.length ? 'round' : 'butt'}
    transform={`rotate(-90 ${DONUT.size / 2} ${DONUT.size / 2})`}
  >
    {props.children}
  </circle>
)

/** A chart with one line each for tasks, todos and commits over seven days. */
export function ActivityTrend(props: { points: readonly DailySummaryActivityPoint[] }) {
  const series = (): {
    tone: TrendTone
    label: string
    countOf: (p: DailySummaryActivityPoint) => number
  }[] => [
    { tone: 'task', label: t('dailySummaryTasks'), countOf: ({ taskCount }) => taskCount },
    { tone: 'todo', label: t('dailySummaryOutstandingTodos'), countOf: ({ todoCount }) => todoCount },
    { tone: 'commit', label: 'Commits', countOf: ({ commitCount }) => commitCount },
  ]
  const trend = createMemo(() => createTrend(props.points))
  const hasActivity = () => props.points.some((point) => series().some(({ countOf }) => countOf(point) > 0))
  const tipOf = (point: DailySummaryActivityPoint, label: string, count: number) =>
    `${formatActivityLabel(point.startIso)} - ${formatActivityLabel(point.endIso)}: ${label} ${count}`
  return (
    <section class="panel trend">
      <PanelHeading title={t('dailySummaryActivityTrend')}>
        <For each={series()}>{({ tone, label }) => <span class={`legend ${tone}`}>{label}</span>}</For>
      </PanelHeading>
      <Show when={hasActivity()} fallback={<p class="nothing">{t('dailySummaryNoChartData')}</p>}>
        <svg
          viewBox={`0 0 ${TREND.width} ${TREND.height}`}
          role="img"
          aria-label={t('dailySummarySevenDayActivityTrend')}
        >
          <For each={trend().grid}>
            {({ y, label }) => (
              <>
                <line class="grid" x1={TREND.left} x2={TREND.right} y1={y} y2={y} />
                <text class="scale" x={TREND.left - 8} y={y + 4}>
                  {label}
                </text>
              </>
            )}
          </For>
          <For each={series()}>
            {({ tone }) => <path class={tone} d={trend().lineOf(tone)} fill="none" />}
          </For>
          <For each={trend().buckets}>
            {({ activity, x, heights }) => (
              <>
                <For each={series()}>
                  {({ tone, label, countOf }) => (
                    <circle class={`dot ${tone}`} cx={x} cy={heights[tone]} r="3.5">
                      <title>{tipOf(activity, label, countOf(activity))}</title>
                    </circle>
                  )}
                </For>
                <text x={x} y="198">
                  {formatActivityDay(activity)}
                </text>
              </>
            )}
          </For>
        </svg>
      </Show>
    </section>
  )
}

/** A bar chart with the number of commits for each type of change. */
export function ChangeTypeBars(props: { changeTypes: DailySummaryChangeTypes }) {
  const rows = () => {
    const { feature, improvement, bugfix, other } = props.changeTypes
    return [
      { tone: 'feature', label: t('dailySummaryFeatures'), count: feature },
      { tone: 'improvement', label: t('dailySummaryImprovements'), count: improvement },
      { tone: 'bugfix', label: t('dailySummaryBugfixes'), count: bugfix },
      { tone: 'other', label: t('dailySummaryOtherChanges'), count: other },
    ]
  }
  const max = () => Math.max(...rows().map(({ count }) => count))
  return (
    <section class="panel themes">
      <PanelHeading title={t('dailySummaryChangeTypes')}>{t('dailySummaryAggregatedThemes')}</PanelHeading>
      <Show when={max() > 0} fallback={<p class="nothing">{t('dailySummaryNoChartData')}</p>}>
        <dl>
          <For each={rows()}>
            {({ tone, label, count }) => (
              <div>
                <dt>{label}</dt>
                <dd>
                  <span class="meter">
                    <span class={tone} style={{ width: `${(count / max()) * 100}%` }} />
                  </span>
                  {count}
                </dd>
              </div>
            )}
          </For>
        </dl>
      </Show>
    </section>
  )
}
