import { execFileSync, spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type {
  WorkspaceSetupCompleteEvent,
  WorkspaceSetupInput,
  WorkspaceSetupProgressEvent,
} from '@quillmere/domain/workspace-records'
import { expect, test } from 'vitest'
import type { Caller } from '../../../bridge/contract.ts'
import { dailyLogPath } from '../../shell/log.ts'
import { runQuitHooks } from '../../shell/quit.ts'
import {
  clone,
  createOrigin,
  emptyFolder,
  git,
  heldFiles,
  holdCheckouts,
  testFolder,
} from '../testing/repositories.ts'
import { setupInput } from '../testing/setup-input.ts'
import { sshMissing, startSshHost } from '../testing/sshd.ts'
import { cancelSetupTask, startSetupTask } from './jobs.ts'

/** Starts to set up a task as the page does. Returns the events that the page receives. */
function startJob(input: WorkspaceSetupInput, onStep: (message: string, jobId: string) => void = () => {}) {
  const told: string[] = []
  let jobId = ''
  const completed = new Promise<WorkspaceSetupCompleteEvent>((resolve) => {
    const caller = {
      push(event: string, value: WorkspaceSetupProgressEvent | WorkspaceSetupCompleteEvent) {
        expect(value.jobId).toBe(jobId)
        told.push(event.slice('workspace.onSetupTask'.length))
        if ('step' in value) onStep(value.step.message, jobId)
        // Wait a little before resolving: a second "completed" event would be an error.
        else setTimeout(() => resolve(value), 20)
      },
    } as Caller
    jobId = startSetupTask(caller, input).jobId
  })
  return { jobId, told, completed }
}

const cancel = (jobId: unknown) => cancelSetupTask({} as Caller, jobId as string)
const isWindows = process.platform === 'win32'
/** Returns the Git processes that are still running. On Windows, which has no `ps`, a running Git shows in another way:
 * it locks the worktree's folder, and the next set-up fails. */
const gitRuns = () =>
  isWindows
    ? []
    : execFileSync('ps', ['-A', '-ww', '-o', 'args'], { encoding: 'utf8' })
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

const killGit = () => {
  const lines = execFileSync('ps', ['-A', '-ww', '-o', 'pid,args'], { encoding: 'utf8' }).split('\n')
  for (const line of lines)
    if (/^\s*\d+ \S*git/.test(line) && line.includes(testFolder))
      try {
        process.kill(Number.parseInt(line, 10), 'SIGKILL')
      } catch {}
}

test.each([
  ['cancelled before Git begins', 'cancelled'],
  ['cancelled half-way', 'cancelled'],
  ...(isWindows ? [] : [['left half-way by a Git that was killed', 'broken']]),
])('a set-up that was %s can be run again and ends ready', async (way, status) => {
  const origin = createOrigin(heldFiles)
  const checkout = clone(origin)
  const hold = holdCheckouts()
  for (const place of [{ existingRepoPath: checkout }, { projectRoot: emptyFolder() }]) {
    const input = setupInput(origin, place, { taskType: 'test' })
    const isHeld = way.includes('half-way') && hold.next()
    const job = startJob(input, (message, jobId) => {
      if (!isHeld && /^(Creating isolated|Cloning)/.test(message)) cancel(jobId)
    })
    if (isHeld) {
      await isHeld
      if (status === 'broken') killGit()
      else cancel(job.jobId)
      hold.release()
    }
    expect((await job.completed).result.steps.at(-1)?.status).toBe(status)
    expect(gitRuns()).toEqual([])
    const again = (await startJob(input).completed).result
    expect(again.error).toBeUndefined()
    expect(git(again.taskBinding!.worktreePath!, 'status', '--porcelain')).toBe('')
  }
  expect(git(checkout, 'status', '--porcelain')).toBe('')
})

const waiting = 'Waiting for an earlier set-up of this task to end: git '

test.skipIf(isWindows)('an earlier Git that hangs holds up its own task only, and can be left', async () => {
  const origin = createOrigin()
  const place = { existingRepoPath: clone(origin) }
  const input = setupInput(origin, place)
  const folder = join(place.existingRepoPath, '.worktrees', input.taskId)
  const hanging = spawn('git', ['-c', 'alias.hang=!exec sleep 600 #', 'hang', 'worktree', 'add', folder])
  const meets = () =>
    new Promise<ReturnType<typeof startJob>>((resolve) => {
      const job = startJob(input, (message) => message.startsWith(waiting) && resolve(job))
    })
  const left = await meets()
  cancel(left.jobId)
  expect((await left.completed).result.error).toBe('Workspace setup cancelled.')
  const patient = await meets()
  expect((await startJob(setupInput(origin, place)).completed).result.ok).toBe(true)
  hanging.kill()
  expect((await patient.completed).result.ok).toBe(true)
})

test.skipIf(sshMissing)(
  'a host still fills the worktree of a set-up that was cut off, and the next one waits for it',
  async () => {
    const { target, cutConnections } = await startSshHost()
    const origin = createOrigin(heldFiles)
    const hold = holdCheckouts()
    const location = { kind: 'ssh' as const, target }
    const input = setupInput(origin, { existingRepoPath: clone(origin) }, { taskType: 'test', location })
    const isHeld = hold.next()
    const job = startJob(input)
    await isHeld
    cutConnections()
    expect((await job.completed).result.ok).toBe(false)

    let waited = false
    const again = startJob(input, (message) => {
      if (!message.startsWith(waiting)) return
      waited = true
      hold.release()
    })
    const { result } = await again.completed
    expect([waited, result.error]).toEqual([true, undefined])
    expect(gitRuns()).toEqual([])
    expect(git(result.taskBinding!.worktreePath!, 'status', '--porcelain')).toBe('')
  },
)

test('no set-up outlives the application', async () => {
  const origin = createOrigin(heldFiles)
  const place = { existingRepoPath: clone(origin) }
  const isHeld = holdCheckouts().next()
  const job = startJob(setupInput(origin, place))
  await isHeld
  await runQuitHooks()
  const { result } = await job.completed
  expect(result.error).toBe('Workspace setup cancelled.')
  expect(gitRuns()).toEqual([])
  // On Windows, Git is killed and leaves an incomplete worktree. The next set-up replaces it.
  if (!isWindows) expect(git(join(place.existingRepoPath), 'worktree', 'list').split('\n')).toHaveLength(1)
})
