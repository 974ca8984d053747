import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { changeSearchPath, prependPath, workspaceProcessEnv } from './child-env.ts'
import { type CredentialLookups, withWorkspaceSshAuthEnv } from './ssh-auth-env.ts'

const socket = import.meta.filename
const nothing: CredentialLookups = { session: async () => '', defaultKerberosCache: async () => '' }

const own = { ...process.env }
afterEach(() => {
  process.env = { ...own }
})

test('credentials come from the first place that knows them', async () => {
  for (const name of ['KRB5CCNAME', 'KRB5_CONFIG', 'SSH_AUTH_SOCK']) delete process.env[name]
  const session: CredentialLookups = {
    ...nothing,
    session: async (name) => (name === 'SSH_AUTH_SOCK' ? socket : 's'),
  }
  expect(await withWorkspaceSshAuthEnv({}, {}, nothing)).toEqual({})
  expect(await withWorkspaceSshAuthEnv({ SSH_AUTH_SOCK: '/gone', KRB5_CONFIG: 'mine' }, {}, session)).toEqual(
    {
      SSH_AUTH_SOCK: socket,
      KRB5CCNAME: 's',
      KRB5_CONFIG: 'mine',
      KRB5_KTNAME: 's',
      KRB5_CLIENT_KTNAME: 's',
    },
  )
  process.env.KRB5CCNAME = 'ours'
  expect(await withWorkspaceSshAuthEnv({ KRB5CCNAME: ' ' }, {}, session)).toMatchObject({
    KRB5CCNAME: 'ours',
  })
})

test('a credential cache in memory is copied for those who cannot reach it', async () => {
  delete process.env.KRB5CCNAME
  const lookups: CredentialLookups = {
    ...nothing,
    defaultKerberosCache: async () => 'API:1',
    copyKerberosCache: async (_, directory) => `FILE:${join(directory, 'krb5cc')}`,
  }
  const options = { kerberosCredentialCacheDirectory: '/x' }
  expect(await withWorkspaceSshAuthEnv({}, {}, lookups)).toEqual({ KRB5CCNAME: 'API:1' })
  expect(await withWorkspaceSshAuthEnv({}, options, lookups)).toEqual({ KRB5CCNAME: 'FILE:/x/krb5cc' })
  lookups.copyKerberosCache = () => Promise.reject(new Error('no'))
  expect(await withWorkspaceSshAuthEnv({}, options, lookups)).toEqual({ KRB5CCNAME: 'API:1' })
})

test('the search path keeps its one name and gets the tool folders behind its own', () => {
  const windows: NodeJS.ProcessEnv = { Path: '/mine:/bin', other: '' }
  changeSearchPath(windows, (value) => prependPath(value, '/bin'))
  expect(windows).toEqual({ Path: '/bin:/mine', other: '' })
  process.env.PATH = '/mine::/bin'
  process.env.GIT_INDEX_FILE = '/elsewhere'
  const env = workspaceProcessEnv()
  expect(env.PATH).toMatch(/^\/mine:\/bin:.*\/usr\/bin/)
  expect(env).not.toHaveProperty('GIT_INDEX_FILE')
})
