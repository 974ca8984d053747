import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { quillmereQuickMessagesPath } from '../../shell/home.ts'
import { useThrowAwayHome } from '../../shell/testing/home.ts'
import { resolveCodexCwd, resolveQuickMessageWorkspace } from './working-folder.ts'

const home = useThrowAwayHome()
const own = () => join(quillmereQuickMessagesPath(), 'users', 'u', 'c')
const folderOf = (path?: string) =>
  resolveQuickMessageWorkspace('u', 'c', { kind: 'local', path }).worktreePath

test('a conversation works where the user says, else in its own folder', () => {
  expect(folderOf(' ~/notes ')).toBe(join(home.path, 'notes'))
  expect(existsSync(join(home.path, 'notes'))).toBe(true)
  expect(folderOf(' ')).toBe(own())
  // Paths on other machines, where the conversation began. They are replaced with the conversation's folder on this
  // machine.
  expect(folderOf('/Users/ann/.quillmere/quick-messages/users/u/c')).toBe(own())
  expect(folderOf('C:\\Users\\ann\\.quillmere\\quick-messages\\users\\u\\c')).toBe(own())
  expect(resolveQuickMessageWorkspace('..', '..', undefined).worktreePath).toBe(
    join(quillmereQuickMessagesPath(), 'users', 'anonymous', 'default'),
  )
})

test('a host stands behind a local folder that says so', () => {
  const workspace = { kind: 'ssh' as const, target: ' host ', path: '/srv/app' }
  const { worktreePath, location, prompt } = resolveQuickMessageWorkspace('u', 'c', workspace)
  expect([worktreePath, location]).toEqual(['/srv/app', { kind: 'ssh', target: 'host', proxyPath: own() }])
  expect(prompt).toContain(`Local proxy cwd: ${own()}\n`)
  expect(resolveCodexCwd(worktreePath, location)).toBe(own())
  const readme = join(own(), 'README.md')
  expect(readFileSync(readme, 'utf8')).toContain('SSH target: host\nRemote worktree: /srv/app\n')
  writeFileSync(readme, 'mine')
  resolveCodexCwd(worktreePath, location)
  expect(readFileSync(readme, 'utf8')).toBe('mine')
  expect(() => resolveQuickMessageWorkspace('u', 'c', { ...workspace, target: ' ' })).toThrow(
    'SSH quick message workspace requires a target and directory.',
  )
})
