import { createMemo, Show } from 'solid-js'
import { responseDurationDisplay } from '../lib/time.ts'
import { currentLanguage, t } from '../text/t.ts'

/** Shows how long the agent took for an answer. Shows nothing if that is unknown. */
export function MessageResponseDuration(props: { durationMs: number | undefined }) {
  const text = createMemo(() => {
    const display = responseDurationDisplay(props.durationMs)
    if (!display) return ''
    const duration = display.value.toLocaleString(currentLanguage(), { maximumFractionDigits: 1 })
    return t(display.unit === 'seconds' ? 'modelResponseDurationSeconds' : 'modelResponseDurationMinutes', {
      duration,
    })
  })
  return (
    <Show when={text()}>
      <p class="message-duration">{text()}</p>
    </Show>
  )
}
