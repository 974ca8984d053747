import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, vi } from 'vitest'

/** Gives every test of a file an empty user home. */
export function useThrowAwayHome(): { readonly path: string } {
  const home = { path: '' }
  beforeEach(() => {
    home.path = mkdtempSync(join(tmpdir(), 'quillmere-home-'))
    vi.stubEnv('QUILLMERE_USER_HOME', home.path)
  })
  afterEach(async () => {
    vi.unstubAllEnvs()
    // Something may still be written there.
    await rm(home.path, { recursive: true, force: true, maxRetries: 5 })
  })
  return home
}
