import { mkdirSync, mkdtempSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AgentTurnResult } from '@quillmere/domain/agent-turn'
import type { GitJob, SetupJob, TurnJob } from '@quillmere/domain/jobs'
import type { TaskOperation } from '@quillmere/domain/task-operation'
import { expect, test } from 'vitest'
import {
  acknowledgeJob,
  endJobs,
  followJobs,
  isWorktreeBusy,
  type JobScope,
  listJobs,
  runJob,
} from './worktree-jobs.ts'

const folder = mkdtempSync(join(tmpdir(), 'work-'))
const tree = join(folder, 'tree')
mkdirSync(tree)
/** `link` is another path to the same folder. Few Windows users can create links, but there the name in upper case
 * leads to the same folder. */
const isWindows = process.platform === 'win32'
const link = isWindows ? tree.toUpperCase() : join(folder, 'link')
if (!isWindows) symlinkSync(tree, link)
const ssh = { kind: 'ssh', target: 'host' } as const

type Kind = 'agent' | 'chat' | 'git' | 'fetch' | 'setup'
const operation = { title: 'Sync & Push' } as TaskOperation
const failed = (error: string) => ({ ok: false, steps: [], error })

/** Starts a job that runs until the test calls `end`. */
function begin(kind: Kind, scope: JobScope) {
  const cancel = new AbortController()
  let end = () => {}
  const events: string[] = []
  const ended = new Promise<void>((done) => {
    end = done
  })
  const run = async () => {
    events.push(cancel.signal.aborted ? 'stopped' : 'begun')
    if (!cancel.signal.aborted)
      await Promise.race([ended, new Promise((stop) => (cancel.signal.onabort = stop))])
    return { ok: true, steps: [] }
  }
  const common = { scope, keep: true, failed }
  const result =
    kind === 'setup'
      ? runJob<SetupJob>({ ...common, record: { kind, steps: [] }, cancel }, run)
      : kind === 'git' || kind === 'fetch'
        ? runJob<GitJob>(
            { ...common, record: { kind: 'git', operation }, access: kind === 'fetch' ? 'reads' : undefined },
            run,
          )
        : runJob<TurnJob>(
            {
              ...common,
              record: { kind: 'turn', state: 'starting', text: '' },
              access: kind === 'chat' ? 'shares' : undefined,
              cancel,
              failed: failed as unknown as (error: string) => AgentTurnResult,
            },
            run as unknown as () => Promise<AgentTurnResult>,
          )
  const refusal = result.then(
    () => '',
    (error) => (error as Error).message,
  )
  return { end, events, cancel, refusal, result }
}

/** Acknowledges all finished jobs, as the page does after it has stored their results. Returns their errors. */
const takeAll = () => listJobs().map(({ id, result }) => acknowledgeJob(id) && (result?.error ?? ''))

const soon = () => new Promise((done) => setImmediate(done))
const agentThere = 'An agent is working in this worktree.'
const gitThere = 'Sync & Push is running in this worktree.'
const setupThere = 'This workspace is being set up.'

test.each<[Kind, Kind, string, JobScope?]>([
  ['agent', 'git', agentThere],
  ['agent', 'setup', agentThere],
  ['agent', 'agent', 'waits'],
  ['agent', 'fetch', ''],
  ['git', 'git', gitThere],
  ['git', 'setup', gitThere],
  ['git', 'agent', 'waits'],
  ['fetch', 'agent', ''],
  ['setup', 'git', setupThere],
  ['setup', 'agent', 'waits'],
  // The second job belongs to another task, or to a chat, in the same folder.
  ['agent', 'git', agentThere, { taskId: 'b', path: link }],
  ['git', 'agent', 'waits', { taskId: 'b', path: `${tree}/` }],
  ['agent', 'chat', 'waits', { taskId: 'chat', path: tree }],
  ['chat', 'git', agentThere, { taskId: 'b', path: tree }],
  ['chat', 'chat', '', { taskId: 'b', path: tree }],
  // The second job uses another folder, or the same path on an SSH host.
  ['agent', 'git', '', { taskId: 'b', path: folder }],
  ['agent', 'git', '', { taskId: 'b', path: tree, location: ssh }],
  ['agent', 'git', '', { taskId: 'b' }],
])('while there is %s, %s: "%s"', async (first, second, expected, scope = { taskId: 'a', path: tree }) => {
  const one = begin(first, { taskId: 'a', path: tree })
  const other = begin(second, scope)
  await soon()
  expect(other.events).toEqual(expected ? [] : ['begun'])
  if (expected === 'waits')
    expect(listJobs()[1]).toMatchObject({
      state: 'waiting',
      waitsFor:
        { git: 'Sync & Push', setup: 'the workspace set-up' }[first as string] ??
        (scope.taskId === 'a' ? 'the last request' : 'another agent'),
    })
  one.end()
  await one.result
  await soon()
  other.end()
  const refusal = expected === 'waits' ? '' : expected
  expect(await other.refusal).toBe(refusal)
  expect(takeAll()).toEqual(['', refusal])
})

test('turns that wait begin in their order, and a stopped one begins only to end', async () => {
  const place = { taskId: 'a', path: tree }
  const works = [begin('git', place), ...[1, 2, 3].map(() => begin('agent', place))]
  works[2]!.cancel.abort()
  await soon()
  expect(works.map(({ events }) => events)).toEqual([['begun'], [], ['stopped'], []])
  works[0]!.end()
  await soon()
  expect(works.map(({ events }) => events.length)).toEqual([1, 1, 1, 0])
  works[1]!.end()
  await soon()
  expect(works[3]!.events).toEqual(['begun'])
  works[3]!.end()
  await works[3]!.result
  takeAll()
})

test('a result stays until a page has taken it', async () => {
  const told: (boolean | undefined)[][] = []
  followJobs((records) => told.push(records.map(({ result }) => result?.ok)))
  const work = begin('git', { taskId: 'a' })
  const [{ id }] = listJobs() as [GitJob]
  expect(acknowledgeJob(id)).toBe(false)
  work.end()
  await work.result
  expect(isWorktreeBusy({ taskId: 'a' })).toBe(false)
  expect(listJobs()).toMatchObject([{ id, operation, result: { ok: true } }])
  expect([acknowledgeJob(id), acknowledgeJob(id)]).toEqual([true, false])
  expect(told).toEqual([[undefined], [true], []])
})

test('what is destroyed, left or signed out of leaves no agent and no set-up at work', async () => {
  const setup = begin('setup', { taskId: 'a', workflowId: 'w' })
  const git = begin('git', { taskId: 'b', workflowId: 'w', projectId: 'p' })
  const waiting = begin('agent', { taskId: 'b', workflowId: 'w' })
  const other = begin('agent', { taskId: 'c', projectId: 'p' })
  await endJobs('w')
  expect([setup.cancel, waiting.cancel, other.cancel].map(({ signal }) => signal.aborted)).toEqual([
    true,
    true,
    false,
  ])
  expect(waiting.events).toEqual(['stopped'])
  expect(listJobs().map(({ taskId }) => taskId)).toEqual(['c'])
  expect(isWorktreeBusy({ taskId: 'b' })).toBe(true)
  git.end()
  await git.result
  await endJobs()
  expect(listJobs()).toEqual([])
})
