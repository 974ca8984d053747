import { createSignal } from 'solid-js'
import { t } from '../text/t.ts'
import { type OriginMismatch, settleOrigin } from './origin-mismatch.ts'

/** Lets the user choose whether a checkout keeps its origin or gets the project's repository URL. */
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
