import type { PaneWidth } from './pane-width.ts'
import './pane-handle.css'

const KEY_STEP_PX = 16

/** The border between two panes. Users resize the panes by dragging it, or with the arrow keys. */
export function PaneHandle(props: { pane: PaneWidth; label: string; disabled?: boolean }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: an <hr> cannot be dragged or focused
    <div
      class={`pane-handle ${props.pane.grows}`}
      role="separator"
      tabindex={props.disabled ? -1 : 0}
      aria-disabled={props.disabled}
      aria-orientation="vertical"
      aria-label={props.label}
      aria-valuenow={props.pane.width()}
      onPointerDown={(event) => !props.disabled && props.pane.startResize(event)}
      onKeyDown={(event) => {
        const step = { ArrowLeft: -KEY_STEP_PX, ArrowRight: KEY_STEP_PX }[event.key]
        if (step && !props.disabled) props.pane.moveHandle(step)
      }}
    />
  )
}
