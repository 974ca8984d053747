import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, describe, expect, test } from 'vitest'
import { createWorkspaceExecutor, resolveWorkspacePath } from './executor.ts'
import type { WorkspaceExecutor } from './executor-interface.ts'
import { formatSshError, runSshScript, testRemoteSsh } from './ssh.ts'
import { emptyFolder, testFolder } from './testing/repositories.ts'
import { type SshHost, sshMissing, startSshHost } from './testing/sshd.ts'

let host: SshHost
beforeAll(async () => {
  if (!sshMissing) host = await startSshHost({ greeting: 'Welcome to the host!' })
})

describe.each(['local', 'ssh'] as const)('%s', (kind) => {
  if (kind === 'ssh' && sshMissing) return
  let here: WorkspaceExecutor
  beforeAll(() => {
    here = createWorkspaceExecutor(kind === 'ssh' ? { kind, target: host.target } : { kind })
  })

  test('commands get their arguments unchanged and give only their own output', async () => {
    const folder = emptyFolder("it's a folder")
    const args = ["it's", 'a b', '$HOME', '', '*', '"\\', 'ä\n😀']
    const script = 'pwd; printf "%s|" "$@"; echo problem >&2'
    const { stdout, stderr } = await here.exec({
      command: 'sh',
      args: ['-c', script, 'x', ...args],
      cwd: folder,
    })
    expect(stdout).toBe(`${folder}\n${args.join('|')}|`)
    expect(stderr).toBe('problem\n')
    await expect(here.exec({ command: 'sh', args: ['-c', 'echo only; exit 4'] })).rejects.toMatchObject({
      code: 4,
      stdout: 'only\n',
      message: expect.stringMatching(/failed with code 4: only$/),
    })
  })

  test('files are read and written whole, and missing ones are told apart from unknown ones', async () => {
    const file = join(emptyFolder(), 'a.txt')
    expect(await here.isThere(file)).toBe(false)
    // Use a text that is longer than a command line may be.
    const text = `it's\n${'x'.repeat(200_000)}\n\n`
    await here.writeTextFile(file, text)
    expect((await here.readTextFile(file)) === text).toBe(true)
    expect(await here.isThere(file)).toBe(true)
  })

  test('what is missing is made, and nothing that is there changes', async () => {
    const root = emptyFolder()
    writeFileSync(join(root, 'kept.txt'), 'mine')
    mkdirSync(join(root, 'docs'))
    writeFileSync(join(root, 'docs/README.md'), 'mine')
    const missing = {
      folders: ['made/deep', 'docs'],
      files: [
        { path: 'kept.txt', contents: 'new' },
        { path: 'made/new.txt', contents: "it's\n" },
        { path: 'docs/index.html', contents: 'new', unless: ['docs/none', 'docs/README.md'] },
      ],
    }
    expect(await here.createMissing(root, missing)).toEqual(['made', 'made/deep', 'made/new.txt'])
    expect(await here.createMissing(root, missing)).toEqual([])
    expect(readFileSync(join(root, 'kept.txt'), 'utf8')).toBe('mine')
    expect(readFileSync(join(root, 'made/new.txt'), 'utf8')).toBe("it's\n")

    const outside = emptyFolder()
    symlinkSync(outside, join(root, 'link'))
    const below = { folders: ['link/a'], files: [{ path: 'link/x', contents: '' }] }
    expect(await here.createMissing(root, below)).toEqual([])
    expect(readdirSync(outside)).toEqual([])
  })

  test('a line is added once, behind what the file holds', async () => {
    const file = join(emptyFolder(), 'info', 'exclude')
    await here.addLine(file, '/.worktrees/')
    await here.addLine(file, '/.worktrees/')
    expect(readFileSync(file, 'utf8')).toBe('/.worktrees/\n')
    writeFileSync(file, '# mine')
    await here.addLine(file, '/.worktrees/')
    expect(readFileSync(file, 'utf8')).toBe('# mine\n/.worktrees/\n')
    writeFileSync(file, 'a\r\n /.worktrees/ \r\n')
    await here.addLine(file, '/.worktrees/')
    expect(readFileSync(file, 'utf8')).toBe('a\r\n /.worktrees/ \r\n')
  })

  test('directories are listed in order, at most 200, links and files left out', async () => {
    const folder = emptyFolder()
    for (let index = 0; index < 205; index++) mkdirSync(join(folder, `d${String(index).padStart(3, '0')}`))
    mkdirSync(join(folder, 'a\nb'))
    writeFileSync(join(folder, 'file'), '')
    symlinkSync('/', join(folder, 'c-link'))
    const entries = await here.listDirectories(folder)
    expect(entries).toHaveLength(200)
    expect(entries.slice(0, 2)).toEqual([
      { name: 'a\nb', path: join(folder, 'a\nb') },
      { name: 'd000', path: join(folder, 'd000') },
    ])
  })

  test('a path that the user types becomes absolute', async () => {
    expect(await resolveWorkspacePath(here.location, '~')).toBe(testFolder)
    expect(await resolveWorkspacePath(here.location, '~/a b')).toBe(join(testFolder, 'a b'))
    expect(await resolveWorkspacePath(here.location, '/tmp')).toBe('/tmp')
  })
})

describe.skipIf(sshMissing)('what went wrong with a connection', () => {
  test('is said truly', async () => {
    const error = async (target: string) => (await testRemoteSsh({ target })).error
    expect(await testRemoteSsh({ target: host.target })).toEqual({ ok: true })
    expect(await error(host.strangerTarget)).toMatch(/^Passwordless SSH is not available/)
    expect(await error(host.unknownTarget)).toMatch(/^SSH host key is not trusted yet/)
    expect(await error(host.changedTarget)).toMatch(/^The key of this SSH host has changed/)
    expect(await error(host.closedTarget)).toMatch(/Connection refused/)
    expect(await error(' ')).toBe('SSH target is required.')
    const slow = runSshScript(host.target, 'sleep 5', [], { timeoutMs: 100 })
    await expect(slow).rejects.toThrow(/^The SSH host does not answer\. Check the network/)
    const there = createWorkspaceExecutor({ kind: 'ssh', target: host.target })
    const failure = await there.listDirectories('/no/such').catch((error) => error)
    expect(formatSshError(failure)).toMatch(/No such file or directory$/)
    const unreachable = createWorkspaceExecutor({ kind: 'ssh', target: host.closedTarget })
    await expect(unreachable.isThere('/')).rejects.toThrow(/Connection refused/)
    writeFileSync(join(testFolder, 'login'), 'echo This account is locked.; exit 1\n')
    const locked = createWorkspaceExecutor({ kind: 'ssh', target: host.farTarget })
    await expect(locked.isThere('/')).rejects.toThrow(/This account is locked/)
    rmSync(join(testFolder, 'login'))
  })

  test.each(['-oProxyCommand=touch x', 'a b', 'host\nname'])('%j is no target', async (target) => {
    const { error } = await testRemoteSsh({ target })
    expect(error).toBe('SSH target contains unsupported characters.')
    await expect(createWorkspaceExecutor({ kind: 'ssh', target }).readTextFile('/etc/hosts')).rejects.toThrow(
      error,
    )
  })
})

test.skipIf(sshMissing)(
  'one command that is stopped takes no other along on a shared connection',
  async () => {
    const target = host.sharedTarget
    const there = createWorkspaceExecutor({ kind: 'ssh', target })
    const folder = emptyFolder()
    const stop = new AbortController()
    const sleeps = { command: 'sh', args: ['-c', 'touch first; sleep 30'], cwd: folder, signal: stop.signal }
    const first = there.exec(sleeps).catch((error) => error.message)
    await expect.poll(() => readdirSync(folder)).toEqual(['first'])
    const second = there.exec({
      command: 'sh',
      args: ['-c', 'touch second; sleep 1; echo there'],
      cwd: folder,
    })
    await expect.poll(() => readdirSync(folder)).toEqual(['first', 'second'])
    stop.abort()
    expect(await first).toBe('Operation cancelled.')
    expect(await second).toMatchObject({ stdout: 'there\n' })
    execFileSync('ssh', ['-O', 'exit', target], { stdio: 'ignore' })
  },
)

test('a missing SSH client is named', () => {
  expect(formatSshError(Object.assign(new Error('spawn ssh ENOENT'), { code: 'ENOENT' }))).toMatch(
    /^SSH client was not found/,
  )
})
