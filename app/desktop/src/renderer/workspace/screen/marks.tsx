import type { BranchDiffKind } from '../../tasks/rules.ts'
import './marks.css'

/** Dot on a button that shows that there are uncommitted changes. */
export const ChangesDot = () => <span class="dot git-mark changed" aria-hidden="true" />

/** Dot on a button that shows that the task's branch and its remote branch differ. */
export const BranchDot = (props: { kind: BranchDiffKind }) => (
  <span class={`dot git-mark ${props.kind}`} aria-hidden="true" />
)
