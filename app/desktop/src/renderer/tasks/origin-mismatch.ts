import { readGitFailure } from '@quillmere/domain/git-failure'
import type { OriginDecision } from '@quillmere/domain/workspace-records'
import { createSignal } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { messageOf } from '../lib/log.ts'
import { formatRepositoryLabel } from '../projects/labels.ts'
import { t } from '../text/t.ts'
import { ask } from '../ui/question.ts'

/** A checkout whose origin is not the project's repository. */
export interface OriginMismatch extends Omit<OriginDecision, 'stays'> {
  /** URL of the checkout's origin. */
  origin: string
}

export const originMismatchText = ({ origin, repositoryUrl }: OriginMismatch) =>
  t('otherOrigin', {
    origin: formatRepositoryLabel(origin),
    repository: formatRepositoryLabel(repositoryUrl),
  })

/** Incremented after each decision, which makes earlier checks of an origin outdated. */
const [settledOrigins, setSettledOrigins] = createSignal(0)

export { settledOrigins }

/** Applies the user's decision. Shows the reason if that fails. */
export async function settleOrigin(decision: OriginDecision): Promise<void> {
  const answer = await getBridge()
    ?.workspace.settleOrigin(decision)
    .catch((error) => ({ ok: false, error: messageOf(error) }))
  if (answer?.ok) setSettledOrigins((count) => count + 1)
  else await ask({ text: readGitFailure(answer?.error ?? '').sentence })
}
