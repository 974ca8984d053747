/** Reads the environment that the user's terminal has. An application started by its icon gets only the bare
 * environment of the desktop: the user's shell sets keys, addresses, proxies and the paths to programs such as those
 * of nvm or cargo. Some values are secret, so none may be logged, not even with an error. */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { basename, delimiter, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { logMainEvent } from '../shell/log.ts'
import { changeSearchPath } from './child-env.ts'
import { macLocale } from './files/readable-text.ts'
import { start } from './process.ts'
import { shellQuoteForRemoteCommand } from './shell-quote.ts'

type Environment = NodeJS.ProcessEnv

/** Lower case, which all programs know. Many know upper case, too. */
export const proxyVariables = ['http_proxy', 'https_proxy', 'all_proxy', 'no_proxy']
/** Variables that set how programs reach other machines and which certificates they trust. */
export const networkVariables = [
  ...proxyVariables.flatMap((name) => [name, name.toUpperCase()]),
  'SSL_CERT_FILE',
  'SSL_CERT_DIR',
  'NODE_EXTRA_CA_CERTS',
  'CODEX_CA_CERTIFICATE',
  'CURL_CA_BUNDLE',
  'GIT_SSL_CAINFO',
  'REQUESTS_CA_BUNDLE',
  'PIP_CERT',
  'CARGO_HTTP_CAINFO',
  'AWS_CA_BUNDLE',
]

let environment: Environment | undefined
let asked: { since: number; answer: Promise<void> } | undefined

/** Returns the environment that a program gets when the user starts it in a terminal. */
export const shellEnvironment = (): Environment => environment ?? process.env

const maxWaitMs = 60_000
const minWaitMs = 1000

/** Waits until the user's login shell has printed its environment. A profile may take long, so the wait lasts up to a
 * minute from the first call. Calls after that minute wait only a second. The environment is used whenever it
 * arrives. */
export async function shellEnvironmentReady(stopped?: AbortSignal): Promise<void> {
  asked ??= { since: Date.now(), answer: askLoginShell() }
  const limitMs = Math.max(asked.since + maxWaitMs - Date.now(), minWaitMs)
  const known = new AbortController()
  const signal = AbortSignal.any([known.signal, ...(stopped ? [stopped] : [])])
  const limit = sleep(limitMs, undefined, { signal }).catch(() => {})
  await Promise.race([asked.answer, limit])
  known.abort()
}

/** Variables that keep a profile from starting its terminal multiplexer. `ownVariables` also lists those that belong to
 * a single shell. */
export const insideMultiplexer = { TMUX: 'none', ZELLIJ: '0' }
export const ownVariables = [
  '_',
  'PWD',
  'OLDPWD',
  'SHLVL',
  'TERM',
  ...Object.keys(insideMultiplexer),
  'file mode',
]

export async function askLoginShell(): Promise<void> {
  const { SHELL: shell, TERM } = process.env
  if (!shell || TERM || process.platform === 'win32') return
  if (process.platform === 'darwin' && !['LC_ALL', 'LC_CTYPE', 'LANG'].some((name) => process.env[name]))
    process.env.LANG = unixLocale(await macLocale().catch(() => ''))
  const found =
    (await environmentOf(shell, process.env)) ??
    (await environmentOf(shell, { ...process.env, ...insideMultiplexer }))
  if (!found) return logMainEvent('warn', 'app', 'terminal_environment_unknown', {})
  for (const name of ownVariables) delete found[name]
  const folders = found.PATH?.split(delimiter) ?? []
  const complete = (path: string) => [...new Set([...folders, ...path.split(delimiter)])].join(delimiter)
  changeSearchPath(process.env, complete)
  environment = { ...found, PATH: process.env.PATH }
  // Git, SSH and the agents with their own home folder get only these variables.
  for (const name of [...networkVariables, 'SSH_AUTH_SOCK']) if (found[name]) process.env[name] = found[name]
}

/** Returns the value of `LANG` for a macOS locale. Terminals set this variable. Without it, Ruby and other programs
 * read files as ASCII. */
export function unixLocale(macLocale: string, folder = '/usr/share/locale'): string {
  // Many Macs use English in another country, such as "en_DE", which no program knows.
  const name = `${macLocale.trim().replace(/-[a-z]+|@.*/gi, '')}.UTF-8`
  return existsSync(join(folder, name)) ? name : 'en_US.UTF-8'
}

/** Resolves to `undefined` if the shell exits without printing its environment. After printing it, the shell may keep
 * running or exit with any code. */
async function environmentOf(shell: string, env: Environment): Promise<Environment | undefined> {
  const question = environmentQuestion()
  // Pass the input through a pipe: fish does not read from the sockets that Node creates.
  const args = [shell, loginOptions(shell), question.command, question.input]
  const { stdin, stdout, stderr, exited, kill } = start(
    '/bin/sh',
    ['-c', 'printf %s "$3" | "$0" "$1" "$2"', ...args],
    { env },
  )
  stdin.end()
  stderr.resume()
  process.once('exit', kill)
  void exited.catch(() => {}).then(() => process.off('exit', kill))
  const answer = new Promise<Environment>((resolve) => {
    stdout.on('data', (text) => {
      const found = question.read(text)
      if (found) resolve(found)
    })
  })
  const nothing = () => undefined
  return Promise.race([answer, exited.then(nothing, nothing)])
}

const loginOptions = (shell: string) => (/^t?csh$/.test(basename(shell)) ? '-ic' : '-ilc')

/** Returns what is needed to read the environment that a login shell sets. Run the shell with `command`, and with
 * `input` as its standard input. Pass its output to `read` until that returns the variables, including the umask as
 * "file mode". */
export function environmentQuestion() {
  const mark = randomUUID()
  let printed = ''
  // Values contain line breaks, and the profile may print text before and after them. All shells accept this command;
  // they have little more syntax in common.
  const command = `/usr/bin/awk 'BEGIN { printf "${mark}"; "umask" | getline mask; printf "file mode=%s%c", mask, 0; for (name in ENVIRON) printf "%s=%s%c", name, ENVIRON[name], 0; printf "${mark}" }'`
  const again = `/bin/sh -c '${startReplacement}' ${shellQuoteForRemoteCommand(command)} "$ZSH_VERSION" "$FISH_VERSION" "$BASH_VERSION"`
  return {
    command,
    // Login files that ask a question read the first lines as answers.
    input: `\n\n${again}\n${again}\n`,
    read(text: string): Environment | undefined {
      printed += text
      const [, variables, end] = printed.split(mark)
      return variables !== undefined && end !== undefined ? parse(variables) : undefined
    },
  }
}

/** Runs the command again if a login file has replaced the shell, as `exec zsh -l` does. The new shell ignores the
 * command and reads its standard input. Only an interactive shell reads all of the user's settings. The shell may be
 * missing in the search path, such as `~/local/bin/zsh`, so it is found through /proc where the system has that. */
const startReplacement =
  // biome-ignore lint/suspicious/noTemplateCurlyInString: for the shell
  'own=/proc/$PPID/exe; [ -x "$own" ] || own=; [ "$1" ] && exec "${own:-zsh}" -ic "$0"; [ "$2" ] && exec "${own:-fish}" -ic "$0"; [ "$3" ] && exec "${own:-bash}" -ic "$0"; eval "$0"'

const parse = (variables: string): Environment =>
  Object.fromEntries(
    variables
      .split('\0')
      .filter(Boolean)
      .map((line) => [line.slice(0, line.indexOf('=')), line.slice(line.indexOf('=') + 1)]),
  )
