import { vi } from 'vitest'

/** Clears the module cache. The next import then returns a fresh module, as in a page that has just been loaded. */
export function forgetModules(): void {
  vi.resetModules()
  // Solid warns if it is loaded twice, but the simulated new page needs its own copy. Deleting this mark prevents the
  // warning.
  Reflect.deleteProperty(globalThis, 'Solid$$')
}
