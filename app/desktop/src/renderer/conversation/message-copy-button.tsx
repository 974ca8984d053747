import Check from 'lucide-solid/icons/check'
import Copy from 'lucide-solid/icons/copy'
import { createSignal, onCleanup, Show } from 'solid-js'
import { t } from '../text/t.ts'

const COPY_FEEDBACK_DURATION_MS = 1200

export function MessageCopyButton(props: { text: string }) {
  const [copied, setCopied] = createSignal(false)
  let timer: ReturnType<typeof setTimeout> | undefined
  onCleanup(() => clearTimeout(timer))

  async function copy(): Promise<void> {
    clearTimeout(timer)
    try {
      await navigator.clipboard.writeText(props.text)
    } catch {
      setCopied(false)
      return
    }
    setCopied(true)
    clearTimeout(timer)
    timer = setTimeout(() => setCopied(false), COPY_FEEDBACK_DURATION_MS)
  }

  const label = () => t(copied() ? 'copied' : 'copy')
  return (
    <button
      type="button"
      class="icon-button small"
      classList={{ copied: copied() }}
      title={label()}
      aria-label={label()}
      disabled={!props.text || !navigator.clipboard}
      onClick={(event) => {
        event.stopPropagation()
        void copy()
      }}
    >
      <Show when={copied()} fallback={<Copy size={14} />}>
        <Check size={14} />
      </Show>
    </button>
  )
}
