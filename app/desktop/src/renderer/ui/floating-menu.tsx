import { onCleanup, onMount } from 'solid-js'
import { Portal } from 'solid-js/web'
import { createFloatingLayout } from './floating.ts'
import { Menu, type MenuProps } from './menu.tsx'
import './floating-menu.css'

const WIDTH_PX = 176

interface FloatingMenuProps extends MenuProps {
  widthPx?: number
}

/** A menu next to its button. It is added at the end of the document, so that a scrolling list around the button
 * cannot clip it. The menu closes when the button is scrolled away or the window is resized. */
export function FloatingMenu(props: FloatingMenuProps) {
  return (
    <Portal>
      <PlacedMenu {...props} />
    </Portal>
  )
}

function PlacedMenu(props: FloatingMenuProps) {
  let box!: HTMLDivElement
  const { button, widthPx = WIDTH_PX } = props
  const layout = createFloatingLayout({
    anchor: button,
    popover: () => box,
    preferredPlacement: () => 'down',
    preferredWidth: () => widthPx,
    align: 'end',
  })
  onMount(() => {
    const top = () => button.getBoundingClientRect().top
    const openedAt = top()
    // Close the menu only if the button has moved. Ignore other scroll events: focusing the button can cause one a
    // moment later, and a conversation scrolls to its end when a new card appears.
    const follow = ({ target }: Event) => {
      if ((target as Node).contains(button) && Math.abs(top() - openedAt) > 1) props.onClose()
    }
    document.addEventListener('scroll', follow, true)
    const close = () => props.onClose()
    window.addEventListener('resize', close)
    onCleanup(() => {
      document.removeEventListener('scroll', follow, true)
      window.removeEventListener('resize', close)
    })
  })
  return (
    <div
      ref={box}
      class="floating-menu"
      style={{
        top: `${layout()?.top ?? 0}px`,
        left: `${layout()?.left ?? 0}px`,
        width: `${widthPx}px`,
        opacity: layout() ? 1 : 0,
      }}
    >
      <Menu {...props} />
    </div>
  )
}
