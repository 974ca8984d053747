import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test, vi } from 'vitest'
import { taskWorktree } from '../testing/bindings.ts'
import { git } from '../testing/repositories.ts'
import { guardSettings, takeOutForeignPrograms } from './foreign-programs.ts'

test('settings that run programs are taken out, whatever signs they hold, and those from before stay', async () => {
  const { checkout, worktree } = taskWorktree()
  const set = (value: string) => git(checkout, 'config', '--add', 'core.sshCommand', value)
  set('ssh -i mine')
  const told: string[] = []
  const end = await guardSettings(worktree, { tell: (setting) => told.push(setting), end: unexpected })
  const planted = ['!a', 'sh -c "[ -e ~/.* ] && (b|c) {$1,\\$2}?+^"', 'd\ne', 'ssh -i min.']
  planted.forEach(set)
  await end()
  expect(told.toSorted()).toEqual(planted.map((value) => `core.sshcommand = ${value}`).toSorted())
  expect(git(checkout, 'config', '--get-all', 'core.sshCommand')).toBe('ssh -i mine')
})

const unexpected = () => Promise.reject(new Error('Nothing sets them again.'))

test.each([0.01, 0.4])(
  'what sets a program again every %s s is ended, and then it stays out',
  async (pauseS) => {
    const { checkout, worktree } = taskWorktree()
    let writer: ChildProcess | undefined
    const end = vi.fn(async () => {
      const exited = once(writer!, 'exit')
      process.kill(-writer!.pid!, 'SIGKILL')
      await exited
    })
    const release = await guardSettings(worktree, { tell: () => {}, end })
    const loop = `while :; do git config core.fsmonitor ./planted; sleep ${pauseS}; done`
    writer = spawn('sh', ['-c', loop], { cwd: checkout, detached: true, stdio: 'ignore' })
    await vi.waitUntil(async () => {
      await takeOutForeignPrograms()
      return end.mock.calls.length > 0
    })
    expect(() => git(checkout, 'config', 'core.fsmonitor')).toThrow()
    await release()
    expect(end).toHaveBeenCalledOnce()
  },
)
