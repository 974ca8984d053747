import ChevronRight from 'lucide-solid/icons/chevron-right'
import { createMemo, For, Show } from 'solid-js'
import { t } from '../../text/t.ts'
import type { DailySummaryMemberDetail, DailySummaryMemberDynamics } from '../records.ts'
import { formatLatestActivity } from '../times.ts'
import { detailStatusLabel, todoClosureRate } from './labels.ts'
import { CodeChanges, CompactMetric, MemberCell, SectionHeading, TodoRiskFact } from './parts.tsx'

const HEADING_ID = 'daily-summary-member-dynamics-title'
/** Maximum number of entries in each list of a collapsed member. */
const MEMBER_DYNAMICS_PREVIEW_LIMIT = 3

interface MemberDynamicsSectionProps {
  members: readonly DailySummaryMemberDynamics[]
  expandedMemberIds: readonly string[]
  onToggle: (memberId: string) => void
}

export const MemberDynamicsSection = (props: MemberDynamicsSectionProps) => (
  <section aria-labelledby={HEADING_ID}>
    <SectionHeading
      id={HEADING_ID}
      title={t('dailySummaryMemberDynamics')}
      meta={t('dailySummaryClickToExpand')}
    />
    <For each={props.members} fallback={<p class="report-nothing">{t('dailySummaryNoMemberDynamics')}</p>}>
      {(member) => (
        <MemberDynamicsItem
          member={member}
          expanded={props.expandedMemberIds.includes(member.id)}
          onToggle={() => props.onToggle(member.id)}
        />
      )}
    </For>
  </section>
)

interface MemberProps {
  member: DailySummaryMemberDynamics
  expanded: boolean
  onToggle: () => void
}

const MemberDynamicsItem = (props: MemberProps) => (
  <article class="panel member" classList={{ expanded: props.expanded }}>
    <button type="button" class="member-row" aria-expanded={props.expanded} onClick={() => props.onToggle()}>
      <MemberCell {...props.member} />
      <CompactMetric
        label={t('dailySummaryPeriodWorkItems')}
        value={props.member.completedHighlights.length + props.member.progressHighlights.length}
      />
      <CompactMetric label={t('dailySummaryCommits')} value={props.member.commitCount} />
      <CompactMetric label={t('dailySummaryActiveTasks')} value={props.member.activeTasks} />
      <CompactMetric
        label={t('dailySummaryOpenTodos')}
        value={props.member.openTodos}
        isRisk={props.member.blockedTodos > 0}
      />
      <time dateTime={props.member.latestAt}>{formatLatestActivity(props.member.latestAt)}</time>
      <ChevronRight size={16} />
    </button>
    <MemberWork {...props} />
    <MemberTodos {...props} />
    <Show when={props.expanded}>
      <MemberDetailTable details={props.member.details} />
    </Show>
  </article>
)

function MemberWork(props: MemberProps) {
  const highlights = createMemo(() => [
    ...props.member.completedHighlights.map((text) => ({ text, isDone: true })),
    ...props.member.progressHighlights.map((text) => ({ text, isDone: false })),
  ])
  return (
    <div class="facts">
      <h4>{t('dailySummaryCompletedAndProgress')}</h4>
      <For
        each={highlights().slice(0, MEMBER_DYNAMICS_PREVIEW_LIMIT)}
        fallback={<p class="nothing">{t('dailySummaryNoVerifiedPeriodProgress')}</p>}
      >
        {({ text, isDone }) => (
          <p class="highlight">
            <span class="tag" classList={{ success: isDone, accent: !isDone }}>
              {t(isDone ? 'dailySummaryCompleted' : 'dailySummaryInProgress')}
            </span>
            {text}
          </p>
        )}
      </For>
      <MemberOverflowButton {...props} count={highlights().length - MEMBER_DYNAMICS_PREVIEW_LIMIT} />
      <Show when={props.member.commitCount > 0}>
        <p class="code-line">
          {`${props.member.changedFiles} ${t('dailySummaryChangedFiles')} · `}
          <CodeChanges {...props.member} />
        </p>
      </Show>
    </div>
  )
}

function MemberTodos(props: MemberProps) {
  const rate = () => todoClosureRate(props.member.openTodos, props.member.resolvedTodos)
  const risks = () => props.member.todoHighlights.slice(0, MEMBER_DYNAMICS_PREVIEW_LIMIT)
  return (
    <div class="facts">
      <h4>
        {t('dailySummaryOutstandingTodos')}
        <span class="closure-text">{`${t('dailySummaryTodoClosureRate')}: ${rate()}%`}</span>
      </h4>
      <div
        class="meter closure-rate commit"
        role="img"
        aria-label={`${t('dailySummaryTodoClosureRate')} ${rate()}%`}
      >
        <span style={{ width: `${rate()}%` }} />
      </div>
      <For each={risks()} fallback={<p class="nothing good">{t('dailySummaryNoOpenRisk')}</p>}>
        {(risk) => <TodoRiskFact risk={risk} />}
      </For>
      <MemberOverflowButton {...props} count={props.member.openTodos - risks().length} />
    </div>
  )
}

/** A button that says how many entries of a collapsed member are hidden. A click expands the member. */
const MemberOverflowButton = (props: MemberProps & { count: number }) => (
  <Show when={!props.expanded && props.count > 0}>
    <button type="button" class="more" onClick={() => props.onToggle()}>
      {t('dailySummaryMoreItems', { count: props.count })}
      <ChevronRight size={12} />
    </button>
  </Show>
)

const MemberDetailTable = (props: { details: readonly DailySummaryMemberDetail[] }) => (
  <div class="member-details">
    <h4>{t('dailySummaryTaskAndTodoDetails')}</h4>
    <table>
      <thead>
        <tr>
          <th>{t('dailySummaryType')}</th>
          <th>{t('dailySummaryWorkDescription')}</th>
          <th>{t('status')}</th>
          <th class="figure">{t('dailySummaryLatestActivity')}</th>
        </tr>
      </thead>
      <tbody>
        <For
          each={props.details}
          fallback={
            <tr>
              <td colSpan={4}>{t('dailySummaryNoMemberDynamics')}</td>
            </tr>
          }
        >
          {(detail) => (
            <tr>
              <td>{detail.type === 'task' ? t('dailySummaryTask') : 'TODO'}</td>
              <td>{detail.title}</td>
              <td>
                {[detailStatusLabel(detail), detail.priority?.toUpperCase()].filter(Boolean).join(' · ')}
              </td>
              <td class="figure">{formatLatestActivity(detail.updatedAt)}</td>
            </tr>
          )}
        </For>
      </tbody>
    </table>
  </div>
)
