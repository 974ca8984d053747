import { existsSync } from 'node:fs'
import { chmod, mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { run } from './process.ts'

const LOOKUP_MS = 2000

/** Functions that find the user's SSH and Kerberos credentials on this machine. Tests replace them. */
export interface CredentialLookups {
  /** Returns an environment variable of the user's login session. On macOS, an application that was started from the
   * Dock does not inherit these variables. */
  session(name: string): Promise<string>
  defaultKerberosCache(): Promise<string>
  /** Copies Kerberos credentials that are kept in memory into a file in `directory`. Returns the name of the copy. */
  copyKerberosCache?(cache: string, directory: string): Promise<string>
}

const lookUp = (command: string, args: string[], env = process.env) =>
  run(command, args, { env, timeoutMs: LOOKUP_MS }).then(
    ({ stdout }) => stdout,
    () => '',
  )

const macos = process.platform === 'darwin'
const machine: CredentialLookups = {
  session: async (name) => (macos ? (await lookUp('/bin/launchctl', ['getenv', name])).trim() : ''),
  async defaultKerberosCache() {
    const line = (await lookUp('/usr/bin/klist', []))
      .split('\n')
      .map((text) => text.trim())
      .find((text) => text.startsWith('Credentials cache:'))
    return line?.slice('Credentials cache:'.length).trim() ?? ''
  },
  copyKerberosCache: macos ? copyCache : undefined,
}

async function copyCache(cache: string, directory: string): Promise<string> {
  const file = join(directory, 'krb5cc')
  await mkdir(directory, { recursive: true })
  await rm(file, { force: true })
  const env = { ...process.env, KRB5CCNAME: cache }
  await run('/usr/bin/kcc', ['copy', `FILE:${file}`], { env, timeoutMs: LOOKUP_MS })
  await chmod(file, 0o600)
  return `FILE:${file}`
}

/** Adds the user's SSH agent and Kerberos credentials to an environment, and returns it. Some programs cannot access
 * Kerberos credentials that are kept in memory. For those, pass a directory to which the credentials are copied. */
export async function withWorkspaceSshAuthEnv(
  env: NodeJS.ProcessEnv,
  options: { kerberosCredentialCacheDirectory?: string } = {},
  lookups: CredentialLookups = machine,
): Promise<NodeJS.ProcessEnv> {
  const known = (name: string) => [env[name], process.env[name]].find((value) => value?.trim())
  const agent = async () => {
    if (env.SSH_AUTH_SOCK && existsSync(env.SSH_AUTH_SOCK)) return
    const socket = await lookups.session('SSH_AUTH_SOCK')
    if (socket && existsSync(socket)) env.SSH_AUTH_SOCK = socket
  }
  const cache = async () => {
    const name =
      known('KRB5CCNAME') || (await lookups.session('KRB5CCNAME')) || (await lookups.defaultKerberosCache())
    if (!name) return
    env.KRB5CCNAME = name
    const directory = options.kerberosCredentialCacheDirectory
    if (directory && /^API:/i.test(name))
      env.KRB5CCNAME = (await lookups.copyKerberosCache?.(name, directory).catch(() => '')) || name
  }
  const setting = async (name: string) => {
    const value = known(name) || (await lookups.session(name))
    if (value) env[name] = value
  }
  await Promise.all([agent(), cache(), ...['KRB5_CONFIG', 'KRB5_KTNAME', 'KRB5_CLIENT_KTNAME'].map(setting)])
  return env
}
