import { onCleanup, onMount } from 'solid-js'
import { Portal } from 'solid-js/web'
import { createFloatingLayout } from './floating.ts'
import { Menu, type MenuProps } from './menu.tsx'
import './floating-menu.css'

const WIDTH_PX = 176

interface FloatingMenuProps extends MenuProps {
  widthPx?: number
}

/** A menu beside its button that no list around the button can cut off. Scrolling the button away closes it, and so does
 * another size of the window. */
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
    // A scroll event may still come from before: the focus had just been moved to the button. And a conversation scrolls
    // by itself, when a new card may have moved the button.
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
