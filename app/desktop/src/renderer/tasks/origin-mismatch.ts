import { readGitFailure } from '@quillmere/domain/git-failure'
import type { OriginDecision } from '@quillmere/domain/workspace-records'
import { createSignal } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { messageOf } from '../lib/log.ts'
import { formatRepositoryLabel } from '../projects/labels.ts'
import { t } from '../text/t.ts'
import { ask } from '../ui/question.ts'

/** Describes a local repository (`path`) whose Git remote "origin" is not the project's repository. */
export interface OriginMismatch extends Omit<OriginDecision, 'stays'> {
  /** URL of the remote "origin" in the local repository. */
  origin: string
}

export const originMismatchText = ({ origin, repositoryUrl }: OriginMismatch) =>
  t('otherOrigin', {
    origin: formatRepositoryLabel(origin),
    repository: formatRepositoryLabel(repositoryUrl),
  })

/** Number of times that the user has decided which URL a repository's remote "origin" gets. When the number changes,
 * open dialogs check their repository again, because earlier results are outdated. */
const [settledOrigins, setSettledOrigins] = createSignal(0)

export { settledOrigins }

/** Applies the user's decision: the repository's remote "origin" keeps its URL or gets the project's URL. If that
 * fails, a dialog says why. */
export async function settleOrigin(decision: OriginDecision): Promise<void> {
  const answer = await getBridge()
    ?.workspace.settleOrigin(decision)
    .catch((error) => ({ ok: false, error: messageOf(error) }))
  if (answer?.ok) setSettledOrigins((count) => count + 1)
  else await ask({ text: readGitFailure(answer?.error ?? '').sentence })
}
