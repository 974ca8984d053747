import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type {
  WorkspaceSetupCompleteEvent,
  WorkspaceSetupInput,
  WorkspaceSetupProgressEvent,
} from '@quillmere/domain/workspace-records'
import { expect, test } from 'vitest'
import type { Caller } from '../../../bridge/contract.ts'
import { dailyLogPath } from '../../shell/log.ts'
import { endAllWork } from '../../shell/quit.ts'
import { clone, createOrigin, emptyFolder, git, testFolder } from '../testing/repositories.ts'
import { setupInput } from '../testing/setup-input.ts'
import { sshMissing, startSshHost } from '../testing/sshd.ts'
import { cancelSetupTask, startSetupTask } from './jobs.ts'

/** Starts a job as the page does and answers what the page is told. */
function startJob(input: WorkspaceSetupInput, onStep: (message: string, jobId: string) => void = () => {}) {
  const told: string[] = []
  let jobId = ''
  const completed = new Promise<WorkspaceSetupCompleteEvent>((resolve) => {
    const caller = {
      push(event: string, value: WorkspaceSetupProgressEvent | WorkspaceSetupCompleteEvent) {
        expect(value.jobId).toBe(jobId)
        told.push(event.slice('workspace.onSetupTask'.length))
        if ('step' in value) onStep(value.step.message, jobId)
        // Late enough for a second completion to show.
        else setTimeout(() => resolve(value), 20)
      },
    } as Caller
    jobId = startSetupTask(caller, input).jobId
  })
  return { jobId, told, completed }
}

const cancel = (jobId: unknown) => cancelSetupTask({} as Caller, jobId as string)
const gitRuns = () =>
  execFileSync('ps', ['-A', '-ww', '-o', 'args'], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.startsWith('git') && line.includes(testFolder))

test('a job tells every step and ends once, however it ends', async () => {
  const origin = createOrigin()
  const place = { existingRepoPath: clone(origin) }
  const good = startJob(setupInput(origin, place))
  const { result } = await good.completed
  expect(result.ok).toBe(true)
  expect(good.told).toEqual([...result.steps.map(() => 'Progress'), 'Complete'])
  expect(cancel(good.jobId)).toBe(false)

  const refused = startJob(setupInput(origin, place, { workingBranch: ' ' }))
  expect((await refused.completed).result.error).toBe('workingBranch is required.')
  expect(refused.told).toEqual(['Progress', 'Complete'])

  const early = startJob(setupInput(origin, place))
  expect([cancel(early.jobId), cancel(early.jobId), cancel(7), cancel(null)]).toEqual([
    true,
    false,
    false,
    false,
  ])
  expect((await early.completed).result).toMatchObject({ ok: false, error: 'Workspace setup cancelled.' })
  expect(early.told).toEqual(['Progress', 'Complete'])

  const log = readFileSync(dailyLogPath('quillmere'), 'utf8')
  for (const event of ['job_started', 'progress_sent', 'job_finished', 'job_cancelled'])
    expect(log).toContain(`"event":"setup_task_${event}"`)
})

/** Files enough for a checkout that takes a while. */
function largeOrigin(): string {
  const files = Array.from({ length: 3000 }, (_, index) => [
    `d${index % 50}/${index}.txt`,
    `${index}\n`.repeat(50),
  ])
  return createOrigin(Object.fromEntries(files))
}

test('a set-up that was stopped at any moment can be run again and ends ready', async () => {
  const origin = largeOrigin()
  const checkout = clone(origin)
  const ways: ((jobId: string) => void)[] = [
    cancel,
    () => {
      for (const line of execFileSync('ps', ['-A', '-ww', '-o', 'pid,args'], { encoding: 'utf8' }).split(
        '\n',
      ))
        if (/^\s*\d+ \S*git/.test(line) && line.includes(testFolder))
          try {
            process.kill(Number.parseInt(line, 10), 'SIGKILL')
          } catch {}
    },
  ]
  const seen = new Set<string>()
  for (const place of [{ existingRepoPath: checkout }, { projectRoot: emptyFolder() }])
    for (const stop of ways)
      for (const delay of [0, 20, 50, 100]) {
        const input = setupInput(origin, place, { taskType: 'test' })
        const job = startJob(input, (message, jobId) => {
          if (/^(Creating isolated|Cloning)/.test(message)) setTimeout(stop, delay, jobId)
        })
        const stopped = (await job.completed).result
        seen.add(stopped.ok ? 'ready' : (stopped.steps.at(-1)?.status ?? ''))
        expect(gitRuns()).toEqual([])
        const again = (await startJob(input).completed).result
        expect(again.error).toBeUndefined()
        expect(git(again.taskBinding!.worktreePath!, 'status', '--porcelain')).toBe('')
      }
  expect([...seen].sort()).toEqual(['broken', 'cancelled', 'ready'])
  expect(git(checkout, 'status', '--porcelain')).toBe('')
}, 120_000)

test.skipIf(sshMissing)(
  'a host still fills the worktree of a cancelled set-up, and the next one waits for it',
  async () => {
    const { target } = await startSshHost()
    const origin = createOrigin({ '.gitattributes': 'a.txt filter=slow', 'a.txt': 'one\n' })
    const checkout = clone(origin)
    const [begun, held] = [join(emptyFolder(), 'begun'), join(emptyFolder(), 'held')]
    writeFileSync(held, '')
    const slow = `touch ${begun}; while [ -e ${held} ]; do sleep 0.1; done; cat`
    git(checkout, 'config', 'filter.slow.smudge', slow)
    const location = { kind: 'ssh' as const, target }
    const input = setupInput(origin, { existingRepoPath: checkout }, { taskType: 'test', location })
    const job = startJob(input)
    while (!existsSync(begun)) await pause(50)
    cancel(job.jobId)
    expect((await job.completed).result.steps.at(-1)?.status).toBe('cancelled')

    let waited = false
    const again = startJob(input, (message) => {
      if (message !== 'Waiting for an earlier set-up of this task to end...') return
      waited = true
      rmSync(held)
    })
    const { result } = await again.completed
    expect([waited, result.error]).toEqual([true, undefined])
    expect(gitRuns()).toEqual([])
    expect(git(result.taskBinding!.worktreePath!, 'status', '--porcelain')).toBe('')
  },
  60_000,
)

test('no set-up outlives the application', async () => {
  const origin = largeOrigin()
  const place = { existingRepoPath: clone(origin) }
  let ended: Promise<void> | undefined
  const job = startJob(setupInput(origin, place), (message) => {
    if (message.startsWith('Creating isolated')) ended = endAllWork()
  })
  const { result } = await job.completed
  await ended
  expect(result.error).toBe('Workspace setup cancelled.')
  expect(gitRuns()).toEqual([])
  expect(git(join(place.existingRepoPath), 'worktree', 'list').split('\n')).toHaveLength(1)
})
