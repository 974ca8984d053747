import { createSignal } from 'solid-js'

type CardMenu = 'project' | 'workflow' | 'task'

/** State of the account menu and the menus of the cards. Opening one closes the others. */
export function createMenus() {
  const [open, setOpen] = createSignal<{ menu: CardMenu; id: string } | 'profile'>()
  const isOpen = (menu: CardMenu, id: string) => {
    const current = open()
    return typeof current === 'object' && current.menu === menu && current.id === id
  }
  return {
    profileOpen: () => open() === 'profile',
    toggleProfile: () => setOpen((current) => (current === 'profile' ? undefined : 'profile')),
    /** Returns the id of the card whose menu is open, or null if none is open. */
    openCard(menu: CardMenu): string | null {
      const current = open()
      return typeof current === 'object' && current.menu === menu ? current.id : null
    },
    toggleCard: (menu: CardMenu, id: string) => setOpen(isOpen(menu, id) ? undefined : { menu, id }),
    resetFloatingState: () => setOpen(),
  }
}

export type Menus = ReturnType<typeof createMenus>
