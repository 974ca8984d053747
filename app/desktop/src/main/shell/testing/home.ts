import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, vi } from 'vitest'

/** Creates an empty user home for each test of a file. */
export function useThrowAwayHome(): { readonly path: string } {
  const home = { path: '' }
  beforeEach(() => {
    home.path = mkdtempSync(join(tmpdir(), 'quillmere-home-'))
    vi.stubEnv('QUILLMERE_USER_HOME', home.path)
  })
  afterEach(async () => {
    vi.unstubAllEnvs()
    // Retry: another process may still be writing there.
    await rm(home.path, { recursive: true, force: true, maxRetries: 5 })
  })
  return home
}
