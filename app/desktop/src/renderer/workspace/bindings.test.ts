import { AGENT_RUNTIME_REGISTRY } from '@quillmere/domain/build-registry'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { createRoot } from 'solid-js'
import { expect, test, vi } from 'vitest'
import { installMemoryBridge } from '../lib/testing/memory-bridge.ts'
import { createTaskWorkspaceBindingsController } from './bindings.ts'
import { normalizeTaskWorkspaceBinding, parseTaskWorkspaceBindings } from './bindings-file.ts'

const selection = {
  version: 2,
  runtimeId: 'codex',
  providerId: 'zevavaduvu',
  modelId: 'gpt-5.6-sol-zevavaduvu',
  parameters: { effort: 'high' },
}
const stored = {
  taskId: 'a',
  projectId: 'prj_1',
  workflowId: 'wfl_1',
  setupMode: 'git-worktree',
  repoPath: '/app/.worktrees/a',
  worktreePath: '/app/.worktrees/a',
  workingBranch: 'a',
  baseBranch: 'main',
  gitStorePath: '/app/.git',
  setupStatus: 'ready',
  model: selection.modelId,
  thinkingLevel: 'high',
  permissionMode: 'auto',
  codexStatus: 'idle',
  updatedAt: '2027-01-01T00:00:00.000Z',
  selection,
  addedLater: true,
}
const bindingOf = (taskId: string, more = {}) =>
  ({ ...stored, taskId, ...more }) as unknown as TaskWorkspaceBinding
const { location: _, ...bare } = { location: 0, ...stored }

test.each([
  { change: {}, read: { ...stored, location: { kind: 'local' } } },
  { change: { worktreePath: undefined }, read: { worktreePath: stored.repoPath } },
  { change: { permissionMode: undefined, codexStatus: undefined }, read: { permissionMode: 'full-access' } },
  { change: { selection: { version: 1, model: 'old' } }, read: { selection } },
  { change: { selection: 'old', model: 'gone' }, read: { selection: undefined, model: 'gone' } },
  {
    change: { location: { kind: 'ssh', target: ' host ', proxyPath: '/p', x: 1 } },
    read: { location: { kind: 'ssh', target: 'host', proxyPath: '/p' } },
  },
  { change: { location: { kind: 'ssh', target: 'host', proxyPath: ' ' } }, read: undefined },
  { change: { location: null }, read: undefined },
  { change: { setupStatus: 'validating' }, read: undefined },
  { change: { setupMode: 'existing-repo' }, read: undefined },
  { change: { updatedAt: 5 }, read: undefined },
  { change: { codexThreadId: null }, read: undefined },
])('a stored binding with $change is read as $read', ({ change, read }) => {
  const binding = normalizeTaskWorkspaceBinding({ ...bare, ...change })
  if (read) expect(binding).toMatchObject(read)
  else expect(binding).toBeUndefined()
})

test('a file keeps the bindings that stand under their own task', () => {
  const file = { a: stored, b: stored, constructor: bindingOf('constructor'), c: null }
  expect(Object.keys(parseTaskWorkspaceBindings(file)!)).toEqual(['a', 'constructor'])
  expect(parseTaskWorkspaceBindings([stored])).toBeUndefined()
})

test('a binding with a word that only a newer version knows stays in the file, unseen, until its task gets another', async () => {
  const { controller, store, readFile } = openPage('ann')
  const newer = bindingOf('new', { setupStatus: 'sleeping' })
  store('ann', bindingOf('a'), newer)
  await controller.loadForCurrentUser()
  controller.setBinding(bindingOf('b'))
  expect([Object.keys(controller.bindings()), controller.bindingForTask('new')]).toEqual([
    ['a', 'b'],
    undefined,
  ])
  await vi.waitFor(() => expect(readFile('ann')).toMatchObject({ a: {}, b: {}, new: newer }))
  controller.setBinding(bindingOf('new'))
  expect(controller.bindingForTask('new')).toBeDefined()
  controller.removeBinding('new')
  await vi.waitFor(() => expect(Object.keys(readFile('ann'))).toEqual(['a', 'b']))
})

const models = { customModels: [], registry: AGENT_RUNTIME_REGISTRY }

function openPage(userId: string) {
  const { files } = installMemoryBridge()
  const key = (id: string) => `users/${id}/task-workspace-bindings.json`
  const readFile = (id: string) => JSON.parse(files.get(key(id)) ?? '{}')
  return {
    controller: createRoot(() => createTaskWorkspaceBindingsController(userId, () => models)),
    store: (id: string, ...bindings: TaskWorkspaceBinding[]) =>
      files.set(
        key(id),
        JSON.stringify(Object.fromEntries(bindings.map((binding) => [binding.taskId, binding]))),
      ),
    readFile,
    onDisk: (id: string) => Object.keys(readFile(id)),
  }
}

test('changes made while the file is being read are kept beside what it holds', async () => {
  const { controller, store, onDisk } = openPage('ann')
  store('ann', bindingOf('a'), bindingOf('b', { projectId: 'left' }), bindingOf('c'))
  const loading = controller.loadForCurrentUser()
  controller.setBinding(bindingOf('a', { codexThreadId: 'new' }))
  controller.setBinding(bindingOf('d'))
  controller.removeBindingsForProject('left')
  controller.removeBinding('c')
  expect(controller.bindingForTask('d')).toBeDefined()
  expect(controller.bindingForTask('constructor')).toBeUndefined()
  await loading
  expect(Object.keys(controller.bindings())).toEqual(['a', 'd'])
  expect(controller.bindingForTask('a')?.codexThreadId).toBe('new')
  await vi.waitFor(() => expect(onDisk('ann')).toEqual(['a', 'd']))
})
