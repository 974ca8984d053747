import { vi } from 'vitest'

/** Clears the module cache. The next import then returns a fresh module, as in a page that has just been loaded. */
export function forgetModules(): void {
  vi.resetModules()
  // Solid warns about a second copy of itself, but a new page needs one.
  Reflect.deleteProperty(globalThis, 'Solid$$')
}
