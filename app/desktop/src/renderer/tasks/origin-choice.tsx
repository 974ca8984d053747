import { createSignal } from 'solid-js'
import { t } from '../text/t.ts'
import { type OriginMismatch, settleOrigin } from './origin-mismatch.ts'

/** Shown if a local repository's remote "origin" has another URL than the project. The user chooses which of the two
 * URLs the remote gets. */
export function OriginChoice(props: OriginMismatch) {
  const [isChanging, setChanging] = createSignal(false)
  async function settle(stays: boolean): Promise<void> {
    const { location, path, repositoryUrl } = props
    setChanging(true)
    await settleOrigin({ location, path, repositoryUrl, stays })
    setChanging(false)
  }
  return (
    <>
      <button
        type="button"
        class="button"
        title={t('takeProjectAddressHint')}
        disabled={isChanging()}
        onClick={() => settle(false)}
      >
        {t('takeProjectAddress')}
      </button>
      <button type="button" class="button" disabled={isChanging()} onClick={() => settle(true)}>
        {t('stayWithOrigin')}
      </button>
    </>
  )
}
