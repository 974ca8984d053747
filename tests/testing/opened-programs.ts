// Programs that an agent has opened for the user must keep running when the agent ends. A shell command that is still
// running must get time to clean up.
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import type { AgentPermissionMode } from '@quillmere/domain/permission-mode'
import { expect, onTestFinished } from 'vitest'
import { isAlive } from '../../app/desktop/src/main/shell/alive.ts'
import { type openTurns, sizeOf, until } from './agent-turns.ts'

/** Two commands with a script that, like `terraform apply`, holds a lock and removes it only if it can end in order.
 * `timeout` puts the first one in a process group of its own. The shell that started both exits immediately. */
const applying = '@run timeout 60 sh apply.sh & sh apply.sh; true'
const applyScript = `trap 'sleep 0.3; echo unlocked >> lock; exit' TERM
echo locked >> lock
while :; do sleep 0.05; done`

/** Checks that opened programs keep running and that running shell commands can clean up, both after a Stop and after a
 * restart. `ways` are the programs with which the agent opens something, such as "setsid". */
export async function openedProgramsStay(
  { app, listen, makeTask }: Pick<Awaited<ReturnType<typeof openTurns>>, 'app' | 'listen' | 'makeTask'>,
  ways: string[],
  permissionModes: AgentPermissionMode[] = ['full-access'],
): Promise<void> {
  const { run, stop, file } = makeTask('opened', { permissionMode: 'full-access' })
  writeFileSync(file('apply.sh'), applyScript)
  const opening = ways.map((way) => `${way} sh -c 'echo $$ > ${way}; exec sleep 600' >/dev/null 2>&1 &`)
  await run(`@run ${opening.join(' ')} sleep 0.1\n@say Opened.`)
  await until(() => ways.every((way) => sizeOf(file(way)) > 0))
  const opened = ways.map((way) => Number(readFileSync(file(way), 'utf8')))
  onTestFinished(() => {
    for (const pid of opened.filter(isAlive)) process.kill(pid)
  })
  const ends = [stop, () => app.restart()]
  for (const [permissionMode, end] of permissionModes.flatMap((mode) =>
    ends.map((end) => [mode, end] as const),
  )) {
    rmSync(file('lock'), { force: true })
    const turn = run(applying, { permissionMode }).catch(() => {})
    await until(() => sizeOf(file('lock')) === 'locked\n'.length * 2)
    await end()
    await turn
    expect(readFileSync(file('lock'), 'utf8')).toBe('locked\nlocked\nunlocked\nunlocked\n')
    expect(opened.filter(isAlive)).toEqual(opened)
  }
  await listen()
}
