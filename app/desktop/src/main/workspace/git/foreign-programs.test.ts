import { expect, test } from 'vitest'
import { taskWorktree } from '../testing/bindings.ts'
import { git } from '../testing/repositories.ts'
import { guardSettings } from './foreign-programs.ts'

test('settings that run programs are taken out, whatever signs they hold, and those from before stay', async () => {
  const { checkout, worktree } = taskWorktree()
  const set = (value: string) => git(checkout, 'config', '--add', 'core.sshCommand', value)
  set('ssh -i mine')
  const told: string[] = []
  const end = await guardSettings(worktree, (setting) => told.push(setting))
  const planted = ['!a', 'sh -c "[ -e ~/.* ] && (b|c) {$1,\\$2}?+^"', 'd\ne', 'ssh -i min.']
  planted.forEach(set)
  await end()
  expect(told.toSorted()).toEqual(planted.map((value) => `core.sshcommand = ${value}`).toSorted())
  expect(git(checkout, 'config', '--get-all', 'core.sshCommand')).toBe('ssh -i mine')
})
