/** What the user's terminal on a host has. Many login files leave at once where nobody types, as Ubuntu's does, and
 * programs such as those of nvm stand at their end. */
import { StringDecoder } from 'node:string_decoder'
import type { Hearing } from './process.ts'
import { shellQuoteForRemoteCommand } from './shell-quote.ts'
import { environmentQuestion, insideMultiplexer, networkVariables } from './user-terminal.ts'

/** Runs a script of its own on the host until that ends, or `end` is called. */
type Run = (script: string, hear: Hearing) => { exited: Promise<unknown>; end(): unknown }

/** Answers shell lines that set the same, or nothing where the login files never come to an answer. */
export async function terminalSettings(run: Run): Promise<string | undefined> {
  const inside = Object.entries(insideMultiplexer).map(([name, value]) => `${name}=${value}`)
  return (await askTerminal(run, '')) ?? (await askTerminal(run, inside.join(' ')))
}

async function askTerminal(run: Run, variables: string): Promise<string | undefined> {
  const question = environmentQuestion()
  const decoder = new StringDecoder('utf8')
  const script = `case $SHELL in *csh) how=-ic ;; *) how=-ilc ;; esac
${variables} "$SHELL" "$how" ${shellQuoteForRemoteCommand(question.command)}`
  return new Promise((resolve) => {
    const running = run(script, {
      stdout(chunk) {
        const found = question.hear(decoder.write(chunk))
        if (!found) return
        resolve(settingsOf(found))
        // It may go on after its answer.
        running.end()
      },
      stderr() {},
    })
    const end = () => resolve(undefined)
    running.exited.then(end, end)
  })
}

function settingsOf({ PATH = '', SSH_AUTH_SOCK, ...others }: NodeJS.ProcessEnv): string {
  const quoted = shellQuoteForRemoteCommand
  const network = networkVariables.filter((name) => others[name])
  return [
    // Login files that are read once more set a path of their own.
    `terminal_path=${quoted(PATH)}`,
    'export PATH="$terminal_path:$PATH"',
    ...network.map((name) => `export ${name}=${quoted(others[name]!)}`),
    // An agent that came along with the connection goes with it, too.
    ...(SSH_AUTH_SOCK ? [`[ "$SSH_AUTH_SOCK" ] || export SSH_AUTH_SOCK=${quoted(SSH_AUTH_SOCK)}`] : []),
    '',
  ].join('\n')
}
