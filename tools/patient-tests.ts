import { vi } from 'vitest'

// For what hangs alone, like the bounds of the tests themselves.
const { waitUntil, waitFor } = vi
const patient = { timeout: 60_000, interval: 10 }
const withPatience = (options?: number | object) =>
  typeof options === 'number' ? options : { ...patient, ...options }
vi.waitUntil = (holds, options) => waitUntil(holds, withPatience(options))
vi.waitFor = (work, options) => waitFor(work, withPatience(options))
