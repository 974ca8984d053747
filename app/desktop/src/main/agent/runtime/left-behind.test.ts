import { spawn } from 'node:child_process'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { isAlive } from '../../shell/alive.ts'
import { endLeftBehind, markOf } from './left-behind.ts'

test.skipIf(process.platform === 'win32')(
  'a server in the background ends with its task, and a program that stands by itself stays',
  async () => {
    const start = async (taskId: string, command: string) => {
      const mark = markOf({ taskId, usageContext: { taskId, workflowId: 'flow' } } as never)
      const shell = spawn('sh', ['-c', `${command} >/dev/null 2>&1 & echo $!`], {
        env: { ...process.env, ...mark },
        detached: true,
        stdio: ['ignore', 'pipe', 'ignore'],
      })
      const pid = Number(await text(shell.stdout))
      onTestFinished(() => void (isAlive(pid) && process.kill(pid)))
      return pid
    }
    const [server, other, editor] = await Promise.all([
      start('one', 'nohup sleep 60'),
      start('two', 'sleep 60'),
      start('one', 'setsid sleep 60'),
    ])
    await endLeftBehind('one')
    await vi.waitUntil(() => !isAlive(server))
    expect([other, editor].map(isAlive)).toEqual([true, true])
    await endLeftBehind()
    await vi.waitUntil(() => !isAlive(other))
    expect(isAlive(editor)).toBe(true)
  },
)
