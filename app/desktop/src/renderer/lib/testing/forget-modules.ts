import { vi } from 'vitest'

/** The next import gives a module as a page that has just been loaded would have it. */
export function forgetModules(): void {
  vi.resetModules()
  // Solid warns about a second copy of itself, which is what a new page needs.
  Reflect.deleteProperty(globalThis, 'Solid$$')
}
