import { type JSX, splitProps } from 'solid-js'
import { Portal } from 'solid-js/web'
import { createFloatingLayout } from './floating.ts'
import './floating-box.css'

interface FloatingBoxProps extends JSX.HTMLAttributes<HTMLDivElement> {
  anchor: HTMLElement
  width: number
}

/** A box next to a control. It is added at the end of the document, so that a scrolling list around the control
 * cannot clip it. Render it only while it is open. */
export const FloatingBox = (props: FloatingBoxProps) => (
  <Portal>
    <PlacedBox {...props} />
  </Portal>
)

function PlacedBox(props: FloatingBoxProps) {
  const [own, rest] = splitProps(props, ['anchor', 'width', 'class'])
  let box!: HTMLDivElement
  const layout = createFloatingLayout({
    anchor: own.anchor,
    popover: () => box,
    preferredPlacement: () => 'down',
    preferredWidth: () => own.width,
  })
  return (
    <div
      {...rest}
      ref={box}
      class={`floating-box ${own.class ?? ''}`}
      style={{
        top: `${layout()?.top ?? 0}px`,
        left: `${layout()?.left ?? 0}px`,
        width: `${layout()?.width ?? own.width}px`,
        'max-height': `${layout()?.maxHeight ?? innerHeight}px`,
      }}
    />
  )
}
