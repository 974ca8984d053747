import type { BranchDiffKind } from '../../tasks/rules.ts'
import './marks.css'

/** Shows that there are uncommitted changes. */
export const ChangesDot = () => <span class="dot git-mark changed" aria-hidden="true" />

/** Shows that the task branch and its tracking branch differ. */
export const BranchDot = (props: { kind: BranchDiffKind }) => (
  <span class={`dot git-mark ${props.kind}`} aria-hidden="true" />
)
