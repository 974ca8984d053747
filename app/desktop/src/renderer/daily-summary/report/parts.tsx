import type { JSX } from 'solid-js'
import { escapeBidi } from '../../lib/escape-bidi.ts'
import { markBidi } from '../../ui/mark-bidi.tsx'
import type { DailySummaryTodoRisk } from '../records.ts'
import { formatNumber, todoStatusLabel } from './labels.ts'

/** Components that several sections of the report use. */

export const SectionHeading = (props: { id: string; title: string; meta: string }) => (
  <header class="report-heading">
    <h2 id={props.id}>{props.title}</h2>
    <span>{props.meta}</span>
  </header>
)

export const PanelHeading = (props: { title: string; children?: JSX.Element }) => (
  <header class="panel-heading">
    <h3>{props.title}</h3>
    <span>{props.children}</span>
  </header>
)

export const MemberCell = (props: { name: string; email: string; initials: string }) => (
  <span class="member-cell">
    <span class="avatar">{props.initials}</span>
    <span class="member-names">
      <span class="cut" title={escapeBidi(props.name)}>
        {markBidi(props.name)}
      </span>
      <small class="cut" title={props.email}>
        {props.email}
      </small>
    </span>
  </span>
)

export const CodeChanges = (props: { additions: number; deletions: number }) => (
  <span class="code-changes">
    <span class="added">+{formatNumber(props.additions)}</span>{' '}
    <span class="deleted">-{formatNumber(props.deletions)}</span>
  </span>
)

export const CompactMetric = (props: { label: string; value: number; isRisk?: boolean }) => (
  <span class="compact-metric" classList={{ risk: props.isRisk }}>
    <b>{props.value}</b> {props.label}
  </span>
)

export const TodoRiskFact = (props: { risk: DailySummaryTodoRisk }) => (
  <div class="fact">
    <span class={`tag priority ${props.risk.priority}`}>{props.risk.priority.toUpperCase()}</span>
    <b>{props.risk.title}</b>
    <p>{[todoStatusLabel(props.risk.status), props.risk.detail].filter(Boolean).join(' · ')}</p>
  </div>
)
