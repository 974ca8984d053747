import { createEffect, createSignal, on } from 'solid-js'
import type { DailySummaryHistoryItem } from '../records.ts'
import { MemberDynamicsSection } from './member-section.tsx'
import { ModuleProgressSection } from './module-section.tsx'
import { OverviewSection } from './overview-section.tsx'
import './visual-report.css'

/** Shows a saved summary as a report with texts, charts and tables. */
export function DailySummaryVisualReport(props: { summary: DailySummaryHistoryItem }) {
  const [expandedMemberIds, setExpandedMemberIds] = createSignal<string[]>([])
  createEffect(
    on(
      () => props.summary.id,
      () => setExpandedMemberIds([]),
    ),
  )
  const toggleMember = (memberId: string) =>
    setExpandedMemberIds((ids) =>
      ids.includes(memberId) ? ids.filter((id) => id !== memberId) : [...ids, memberId],
    )
  return (
    <div class="summary-report selectable">
      <OverviewSection summary={props.summary} />
      <ModuleProgressSection rows={props.summary.analytics.moduleProgress} />
      <MemberDynamicsSection
        members={props.summary.analytics.memberDynamics}
        expandedMemberIds={expandedMemberIds()}
        onToggle={toggleMember}
      />
    </div>
  )
}
