import Download from 'lucide-solid/icons/download'
import { createSignal } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { t } from '../text/t.ts'

/**
 * Button that saves a copy of an image. The button shows no message afterwards: the system's save dialog
 * gives enough feedback.
 */
export function ImageSaveButton(props: { localPath: string; class?: string }) {
  const [saving, setSaving] = createSignal(false)
  async function save(): Promise<void> {
    const attachments = getBridge()?.attachments
    if (saving() || !props.localPath || !attachments) return
    setSaving(true)
    try {
      await attachments.saveImageAs(props.localPath)
    } finally {
      setSaving(false)
    }
  }
  return (
    <button
      type="button"
      class={`icon-button small ${props.class ?? ''}`}
      title={t('saveImageAs')}
      aria-label={t('saveImageAs')}
      disabled={saving()}
      onClick={(event) => {
        event.stopPropagation()
        event.preventDefault()
        void save()
      }}
    >
      <Download size={14} />
    </button>
  )
}
