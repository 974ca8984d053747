const style = `
  :host { position: fixed; inset: 0; z-index: 2147483647 }
  menu {
    position: fixed; margin: 0; padding: 4px; min-width: 168px; box-sizing: border-box;
    background: Canvas; color: CanvasText; border: 1px solid color-mix(in srgb, CanvasText 18%, transparent);
    border-radius: 8px; box-shadow: 0 8px 28px rgb(0 0 0 / .18); font: 13px/1.4 system-ui, sans-serif;
  }
  button {
    display: block; width: 100%; padding: 5px 10px; border: 0; border-radius: 5px; background: none; color: inherit;
    font: inherit; text-align: start;
  }
  button:hover, button:focus { background: color-mix(in srgb, CanvasText 10%, transparent); outline: none }
`

let pointer = { x: 0, y: 0 }
for (const type of ['pointerdown', 'contextmenu'] as const)
  addEventListener(type, ({ clientX, clientY }) => (pointer = { x: clientX, y: clientY }), { capture: true })
// Suppress the browser's own context menu, whose entries do not fit the application.
addEventListener('contextmenu', (event) => event.preventDefault())

/** Shows a menu where the pointer was last pressed. Resolves to the index of the chosen entry, or -1 if the menu closes
 * without a choice. */
export function showMenu(labels: string[]): Promise<number> {
  const layer = document.createElement('div')
  const root = layer.attachShadow({ mode: 'open' })
  const menu = document.createElement('menu')
  menu.setAttribute('role', 'menu')
  const entries = labels.map((label) => {
    const entry = document.createElement('button')
    entry.setAttribute('role', 'menuitem')
    entry.textContent = label
    return entry
  })
  menu.append(...entries)
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(style)
  root.adoptedStyleSheets = [sheet]
  root.append(menu)
  document.documentElement.append(layer)
  menu.style.left = `${Math.max(0, Math.min(pointer.x, innerWidth - menu.offsetWidth - 4))}px`
  menu.style.top = `${Math.max(0, Math.min(pointer.y, innerHeight - menu.offsetHeight - 4))}px`

  const focused = document.activeElement
  entries[0]?.focus()

  return new Promise((resolve) => {
    const close = (choice: number) => {
      removeEventListener('keydown', onKey, { capture: true })
      removeEventListener('blur', onBlur)
      layer.remove()
      if (focused instanceof HTMLElement) focused.focus()
      resolve(choice)
    }
    const onBlur = () => close(-1)
    const onKey = (event: KeyboardEvent) => {
      const at = entries.indexOf(root.activeElement as HTMLButtonElement)
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
      if (event.key === 'Escape' || event.key === 'Tab') close(-1)
      else if (step) entries[(at + step + entries.length) % entries.length]?.focus()
      else return
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    // Handle keys before the page does: otherwise Escape would also close a dialog of the page.
    addEventListener('keydown', onKey, { capture: true })
    addEventListener('blur', onBlur)
    layer.addEventListener('pointerdown', (event) => {
      if (event.composedPath()[0] === layer) close(-1)
    })
    for (const [index, entry] of entries.entries()) entry.addEventListener('click', () => close(index))
  })
}
