import { mkdtempSync, rmSync } from 'node:fs'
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
  afterEach(() => {
    vi.unstubAllEnvs()
    rmSync(home.path, { recursive: true, force: true })
  })
  return home
}
