// Programs that an agent has opened for its user keep running when the agent ends. A command that is still
// running gets time to clean up.
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import type { AgentPermissionMode } from '@quillmere/domain/permission-mode'
import { expect, onTestFinished } from 'vitest'
import { isAlive } from '../../app/desktop/src/main/shell/alive.ts'
import { type openTurns, sizeOf, until } from './agent-turns.ts'

/** Like `terraform apply`, the script holds a lock until it has ended in order. `timeout` creates its own
 * process group, and the shell around both exits immediately. */
const applying = '@run timeout 60 sh apply.sh & sh apply.sh; true'
const applyScript = `trap 'sleep 0.3; echo unlocked >> lock; exit' TERM
echo locked >> lock
while :; do sleep 0.05; done`

/** `ways` are the programs with which the agent leaves something running. */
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
