import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { isAlive } from '../shell/alive.ts'
import { CommandError, findProgram, isAbortError, killRunning, run, start } from './process.ts'
import { isAlive as alive } from './testing/is-alive.ts'

const node = process.execPath
const isWindows = process.platform === 'win32'

describe('a program that runs to its end', () => {
  test('gives its whole output, characters cut between two pieces included', async () => {
    const text = '日本😀'.repeat(100_000)
    const { stdout } = await run(node, ['-e', 'process.stdin.pipe(process.stdout)'], { input: text })
    expect(stdout === text).toBe(true)
  })

  test('fails with its code and both outputs', async () => {
    const failure = await run('sh', ['-c', 'echo out; echo err >&2; exit 3']).catch((error) => error)
    expect(failure).toBeInstanceOf(CommandError)
    expect(failure).toMatchObject({ code: 3, stdout: 'out\n', stderr: 'err\n' })
    expect(failure.message).toBe('sh -c echo out; echo err >&2; exit 3 failed with code 3: err')
    await expect(run('sh', ['-c', 'echo only; exit 1'])).rejects.toThrow(/code 1: only$/)
    await expect(run('sh', ['-c', 'kill -9 $$'])).rejects.toMatchObject({ code: null, signal: 'SIGKILL' })
  })

  test('is understood where it prints in the encoding of the system', async () => {
    vi.stubEnv('LC_ALL', 'zh_CN.UTF-8')
    onTestFinished(() => void vi.unstubAllEnvs())
    const script = "process.stderr.write(Buffer.from('b2bbcac7', 'hex')); process.exit(1)"
    await expect(run(node, ['-e', script])).rejects.toThrow(/: 不是$/)
  })

  test('reports each changed progress line once', async () => {
    const lines: string[] = []
    const script = String.raw`printf 'a 1\r\033[32ma 1\033[m\ra 2\r\n\na 1\nrest' >&2`
    await run('sh', ['-c', script], { onProgress: (line) => lines.push(line) })
    expect(lines).toEqual(['a 1', 'a 2', 'a 1'])
  })

  test('does not wait for a daemon that it leaves behind', async () => {
    const { stdout } = await run('sh', ['-c', 'echo done; setsid sleep 30 & exit 0'])
    expect(stdout).toBe('done\n')
  })
})

test.each([
  ['a missing program', () => run('no-such-program', []), /^spawn no-such-program ENOENT$/],
  [
    'a missing folder',
    () => run('sh', [], { cwd: '/no/such' }),
    /^Working directory does not exist: \/no\/such$/,
  ],
  ['an impossible argument', () => run('sh', ['a\0b']), /null bytes/],
  ['too long a line', () => run('echo', ['x'.repeat(3_000_000)], { input: 'x' }), /E2BIG/],
])('%s fails the call and nothing else', async (_, call, message) => {
  await expect(call()).rejects.toThrow(message)
})

test('input that a program does not read breaks nothing', async () => {
  await run('true', [], { input: 'x'.repeat(5_000_000) })
})

describe('ending', () => {
  test.each(['cancel', 'time'])('by %s ends all that the program started before it answers', async (by) => {
    const cancel = new AbortController()
    let pids: number[] = []
    const running = run('sh', ['-c', 'sleep 60 & echo $$ $! >&2; wait'], {
      signal: cancel.signal,
      timeoutMs: by === 'time' ? 2000 : undefined,
      onProgress: (line) => {
        pids = line.split(' ').map(Number)
        if (by === 'cancel') cancel.abort()
      },
    })
    const error = await running.catch((error) => error)
    expect(isAbortError(error)).toBe(by === 'cancel')
    expect(error.message).toBe(by === 'cancel' ? 'Operation cancelled.' : 'sh timed out after 2000ms.')
    expect(error.limit).toBe(by === 'cancel' ? undefined : 'time')
    expect(pids.map(alive)).toEqual([false, false])
    await expect(run('true', [], { signal: AbortSignal.abort() })).rejects.toThrow('Operation cancelled.')
  })

  test('forces what ignores the polite way', async () => {
    const child = start('sh', ['-c', 'trap "" TERM; echo ready; while :; do sleep 0.1; done'])
    child.stdout.once('data', () => child.end())
    expect(await child.exited).toEqual({ code: null, signal: 'SIGKILL' })
  })

  test.skipIf(isWindows)('reaches what a program has left in its group', async () => {
    const busy = 'setInterval(() => {}, 1000)'
    const leave = `const { pid } = require('child_process').spawn(process.execPath, ['-e', '${busy}'], { stdio: 'ignore' })
      process.stdout.write(String(pid), () => process.exit())`
    const child = start(node, ['-e', leave])
    const [left] = await once(child.stdout, 'data')
    await child.exited
    await child.end()
    // A process keeps its ID after its exit, until its parent has read the exit code. So wait for that.
    await vi.waitFor(() => expect(() => process.kill(Number(left), 0)).toThrow('ESRCH'))
  })

  test.each(['end', 'kill'] as const)(
    'an agent by "%s" takes its commands along, but not what an earlier one has opened',
    async (how) => {
      const folder = await mkdtemp(join(tmpdir(), 'agent-'))
      const program = join(folder, 'program.cjs')
      // Program that starts child processes. Its argument is its own name, followed by those of its children. It writes
      // its process ID to a file with its name, and runs until that file is deleted.
      await writeFile(
        program,
        `const [name, ...below] = process.argv[2].split(' ')
        const fs = require('fs'), file = require('path').join(__dirname, name)
        fs.writeFileSync(file, String(process.pid))
        const options = { detached: true, stdio: 'ignore' }
        const start = (line) => require('child_process').spawn(process.execPath, [__filename, line], options).unref()
        for (const line of name === 'agent' ? ['command below', 'opener editor'] : below) start(line)
        setInterval(() => fs.existsSync(file) || process.exit(), 20)`,
      )
      const pidOf = (name: string) =>
        Number(existsSync(join(folder, name)) && readFileSync(join(folder, name)))
      const child = start(node, [program, 'agent'], { isAgent: true })
      await vi.waitFor(() => expect(['below', 'editor'].map(pidOf)).not.toContain(0), 20_000)
      await child.recordCommands()
      const opener = pidOf('opener')
      await rm(join(folder, 'opener'))
      await vi.waitFor(() => expect(isAlive(opener)).toBe(false), 20_000)
      onTestFinished(() => void process.kill(pidOf('editor')))
      await child.recordCommands()
      await child[how]()
      await vi.waitFor(() => expect(['agent', 'command'].map(pidOf).filter(isAlive)).toEqual([]), 5000)
      // On macOS and Linux, the process "below" has left the session of its command, so it is independent.
      if (isWindows) expect(isAlive(pidOf('below'))).toBe(false)
      else process.kill(pidOf('below'))
      expect(isAlive(pidOf('editor'))).toBe(true)
    },
  )

  test('by force reaches everything that runs under one signal', async () => {
    const { signal } = new AbortController()
    const running = run('sleep', ['60'], { signal }).catch((error) => error)
    killRunning(signal)
    expect((await running).message).toMatch(/code unknown/)
  })
})

test('a program is looked for in the folders of the search path alone', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'programs-'))
  await writeFile(join(folder, 'git.exe'), '')
  const extensions = ['.com', '.exe']
  expect(findProgram('git', ['', '/none', folder], extensions)).toBe(join(folder, 'git.exe'))
  expect(findProgram('git.exe', [folder], extensions)).toBe(join(folder, 'git.exe'))
  expect(findProgram('git', [''], extensions)).toBeUndefined()
})
