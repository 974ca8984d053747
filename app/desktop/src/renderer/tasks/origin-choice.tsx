import { createSignal } from 'solid-js'
import { t } from '../text/t.ts'
import { type OriginMismatch, settleOrigin } from './origin-mismatch.ts'

/** Shown if the origin of a local repository is not the project's repository URL. The user chooses whether the
 * repository keeps its origin or gets the project's URL. */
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
