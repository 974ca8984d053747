import type { RemoteBranchList } from '@quillmere/domain/workspace-records'
import { type Accessor, createSignal } from 'solid-js'
import { messageOf } from '../../lib/log.ts'
import { t } from '../../text/t.ts'
import { classifyGitRepositoryTest, validateGitRemoteUrl } from './rules.ts'

interface Outcome {
  url: string
  ok: boolean
  message: string
}

/** Tests whether a repository URL can be reached. The result is shown only as long as the field contains the tested
 * URL. */
export function createRepositoryTest(url: Accessor<string>, ask: (url: string) => Promise<RemoteBranchList>) {
  const [testedUrl, setTestedUrl] = createSignal('')
  const [last, setLast] = createSignal<Outcome>()
  const outcome = () => (last()?.url === url().trim() ? last() : undefined)
  const testing = () => Boolean(testedUrl()) && testedUrl() === url().trim()

  async function find(address: string): Promise<Outcome> {
    const refusal = validateGitRemoteUrl(address)
    if (refusal) return { url: address, ok: false, message: refusal }
    const answer = await ask(address).catch((error) => ({ ok: false, branches: [], error: messageOf(error) }))
    const found = classifyGitRepositoryTest(answer)
    return { url: address, ok: found !== 'failed', message: describe(found, answer) }
  }

  return {
    testing,
    outcome,
    succeeded: () => outcome()?.ok === true,
    async test(): Promise<void> {
      const address = url().trim()
      setTestedUrl(address)
      const found = await find(address)
      if (testedUrl() !== address) return
      setTestedUrl('')
      setLast(found)
    },
    /** Shows a message that the repository has to be tested first. Called if the user submits the form without a
     * test. */
    demand: () => setLast({ url: url().trim(), ok: false, message: t('gitRepositoryTestRequired') }),
  }
}

function describe(found: ReturnType<typeof classifyGitRepositoryTest>, answer: RemoteBranchList): string {
  if (found === 'failed') return answer.error || t('gitRepositoryTestFailed')
  return found === 'empty'
    ? t('gitRepositoryEmptyTestSucceeded')
    : t('gitRepositoryTestSucceeded', { count: String(answer.branches.length) })
}
