import type { BranchDiffKind } from '../../tasks/rules.ts'
import './marks.css'

/** There are changes that are not committed. */
export const ChangesDot = () => <span class="dot git-mark changed" aria-hidden="true" />

/** The task branch and its tracking branch differ. */
export const BranchDot = (props: { kind: BranchDiffKind }) => (
  <span class={`dot git-mark ${props.kind}`} aria-hidden="true" />
)
