import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, vi } from 'vitest'

/** Creates an empty home directory before each test of a file, and deletes it after the test. */
export function useThrowAwayHome(): { readonly path: string } {
  const home = { path: '' }
  beforeEach(() => {
    home.path = mkdtempSync(join(tmpdir(), 'quillmere-home-'))
    vi.stubEnv('QUILLMERE_USER_HOME', home.path)
  })
  afterEach(async () => {
    vi.unstubAllEnvs()
    // Retry, because another process may still be writing to the folder.
    await rm(home.path, { recursive: true, force: true, maxRetries: 5 })
  })
  return home
}
