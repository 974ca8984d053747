import type { AuthSession, Task } from '@quillmere/domain/cloud-records'
import type { TaskGitInfo, WorkspaceSetupInput } from '@quillmere/domain/workspace-records'
import { expect, test, vi } from 'vitest'
import type { DesktopBridge } from '../../../bridge/contract.ts'
import { updateTask } from '../../cloud/tasks.ts'
import { updateWorkflow } from '../../cloud/workflows.ts'
import { showJob } from '../../lib/jobs.ts'
import { useCloud } from '../../lib/testing/signed-in.ts'
import { createBranchChoice } from '../../tasks/task-dialog/branches.ts'
import { answerQuestions } from '../../ui/testing/answer-questions.ts'
import { openWork, seedTasks } from '../prompts/testing/open-work.ts'

const kit = useCloud()

/** Opens a page whose main process finds a repository in every folder. `setups` records the setup requests. */
async function open(change: Partial<DesktopBridge['workspace']> = {}, asked: string[] = []) {
  const ada: AuthSession = kit.person()
  const tasks = await seedTasks(ada, 'old')
  const work = await openWork(kit, ada, tasks)
  const setups: WorkspaceSetupInput[] = []
  const step = { steps: [] }
  Object.assign(kit.main.bridge.workspace, {
    listProjectRemoteBranches: async () => ({ ok: true, branches: ['origin/main'] }),
    detectDirectory: async ({ path = '' }) => ({
      ok: true,
      path,
      setupMode: 'existing-repo',
      existingRepoPath: path,
    }),
    validateTaskCreate: async ({ workingBranch }: WorkspaceSetupInput) => ({
      ok: true,
      ...step,
      normalizedWorkingBranch: workingBranch.toLowerCase(),
    }),
    setupTask: async (input: WorkspaceSetupInput) => {
      setups.push(input)
      const binding = work.page.workspaceBindings.bindingForTask(tasks[0]!.id)
      const { taskId, workingBranch } = input
      return { ok: true, ...step, taskBinding: { ...binding, taskId, workingBranch } }
    },
    ...change,
  })
  answerQuestions(({ text }) => asked.push(text) > 0)
  return { ...work, setups, task: tasks[0] as Task }
}

const values = {
  title: 'New',
  description: '',
  type: 'dev' as const,
  sourceBranch: 'origin/main',
  workingBranch: 'task/NEW',
  workspace: { sourceBranch: 'origin/main', location: { kind: 'local' as const }, directoryPath: '/repo' },
}

test('a task is made with its worktree; a try whose worktree failed is taken up again', async () => {
  const { page, taskDialog, setups } = await open()
  const { setupTask } = kit.main.bridge.workspace
  kit.main.bridge.workspace.setupTask = async () => ({ ok: false, steps: [], error: 'The disk is full.' })
  taskDialog.startCreateTask()
  await vi.waitUntil(() => taskDialog.taskRemoteBranchLoadState() === 'ready')
  await taskDialog.saveTask(() => values)
  const dialog = page.dialogs.task
  expect([dialog.open(), dialog.error()]).toEqual([true, 'The disk is full.'])

  kit.main.bridge.workspace.setupTask = setupTask
  // The first attempt has created its branch. Only that branch may exist already; any other has to be new.
  const validateTaskCreate = async ({ workingBranch }: WorkspaceSetupInput) => ({
    ok: false,
    steps: [],
    error: `${workingBranch} exists.`,
  })
  Object.assign(kit.main.bridge.workspace, { validateTaskCreate })
  await taskDialog.saveTask(() => ({ ...values, workingBranch: 'task/other' }))
  expect(dialog.error()).toBe('task/other exists.')
  await taskDialog.saveTask(() => ({ ...values, title: 'Newer' }))
  expect([
    dialog.open(),
    page.tasks
      .items()
      .map(({ title }) => title)
      .sort(),
  ]).toEqual([false, ['Newer', 'old']])
  const made = page.tasks.active()!
  expect(made).toMatchObject({
    title: 'Newer',
    sourceBranch: 'main',
    workingBranch: 'task/new',
    trackingBranch: 'origin/task/new',
  })
  expect(setups).toMatchObject([
    { taskId: made.id, targetBranch: 'main', workingBranch: 'task/new', existingRepoPath: '/repo' },
  ])
  expect(page.workspaceBindings.bindingForTask(made.id)?.workingBranch).toBe('task/new')
})

test('a set-up tells its steps, and can be left: its task stays', async () => {
  const { page, taskDialog } = await open()
  let end = () => {}
  kit.main.bridge.workspace.setupTask = ({ taskId }) => {
    const step = { level: 'info', message: 'Cloning, 12 %', status: 'cloning', at: '' } as const
    showJob({ id: 'setup', kind: 'setup', taskId, startedAt: '', steps: [step] })
    return new Promise((done) => {
      end = () => done({ ok: false, steps: [], error: 'Workspace setup cancelled.' })
    })
  }
  kit.main.bridge.work.end = async () => {
    end()
    return true
  }
  taskDialog.startCreateTask()
  await vi.waitUntil(() => taskDialog.taskRemoteBranchLoadState() === 'ready')
  const saving = taskDialog.saveTask(() => values)
  expect(taskDialog.isSettingUpTask()).toBe(false)
  await vi.waitUntil(() => taskDialog.taskCreateProgressMessage() === 'Cloning, 12 %')
  expect(taskDialog.isSettingUpTask()).toBe(true)
  taskDialog.closeTaskDialog()
  await saving
  expect([page.dialogs.task.open(), page.tasks.active()?.title]).toEqual([false, 'New'])
  // The repair uses the directory that the user chose.
  expect(page.workspaceBindings.bindingForTask(page.activeTaskId())).toMatchObject({
    wanted: { setupMode: 'existing-repo', existingRepoPath: '/repo' },
    worktreePath: '',
  })
  taskDialog.startCreateTask()
  expect([page.dialogs.task.error(), taskDialog.isSettingUpTask()]).toEqual(['', false])
})

test('a new clone begins at the branch that was asked for, and serves the next try when the first fails', async () => {
  const detectDirectory: DesktopBridge['workspace']['detectDirectory'] = async ({ path = '' }) => ({
    ok: true,
    path,
    setupMode: 'managed-clone',
  })
  const { page, taskDialog, setups } = await open({ detectDirectory })
  taskDialog.startCreateTask()
  await vi.waitUntil(() => taskDialog.taskRemoteBranchLoadState() === 'ready')
  const release = { ...values, workspace: { ...values.workspace, sourceBranch: 'rel' } }
  await taskDialog.saveTask(() => release)
  expect(page.dialogs.task.error()).toBe('Source branch rel was not found in origin.')
  expect(page.tasks.items()).toHaveLength(1)

  // The branch is pushed while the dialog is open.
  const listProjectRemoteBranches = async () => ({ ok: true, branches: ['origin/main', 'origin/rel'] })
  Object.assign(kit.main.bridge.workspace, { listProjectRemoteBranches })
  const { setupTask } = kit.main.bridge.workspace
  kit.main.bridge.workspace.setupTask = async () => ({
    ok: false,
    steps: [],
    error: 'Choose another branch.',
  })
  await taskDialog.saveTask(() => release)
  const error = 'Directory already contains mere. Choose a different working directory.'
  const validateTaskCreate = async () => ({ ok: false, steps: [], error })
  Object.assign(kit.main.bridge.workspace, { setupTask, validateTaskCreate })
  await taskDialog.saveTask(() => ({ ...release, workingBranch: 'other' }))
  expect(page.dialogs.task.open()).toBe(false)
  expect(setups).toMatchObject([{ targetBranch: 'rel', projectRoot: '/repo', workingBranch: 'other' }])
})

test('editing moves a task to another worktree or branch, and never under a running agent', async () => {
  const asked: unknown[] = []
  const validateTask: DesktopBridge['workspace']['validateTask'] = async ({ taskBinding }) => {
    asked.push(taskBinding?.worktreePath)
    return { ok: true, status: 'ready', steps: [], taskBinding }
  }
  const changeTaskBranch: DesktopBridge['workspace']['changeTaskBranch'] = async (request) => {
    const { taskBinding, workingBranch = '' } = request
    if (workingBranch === 'taken') return { ok: false, status: 'broken', steps: [], error: 'It is taken.' }
    return { ok: true, status: 'ready', steps: [], taskBinding: { ...taskBinding!, workingBranch } }
  }
  const { page, taskDialog, task, type, turn, setups } = await open({ validateTask, changeTaskBranch })
  const save = async (directoryPath: string, workingBranch = values.workingBranch) => {
    taskDialog.openEditTask(task)
    const workspace = { ...values.workspace, directoryPath }
    await taskDialog.saveTask(() => ({ ...values, workingBranch, workspace }))
  }
  const binding = () => page.workspaceBindings.bindingForTask(task.id)
  await save(`/tree/${task.id}`)
  expect([asked, binding()?.workingBranch]).toEqual([[], values.workingBranch])
  await save('/other')
  expect([asked, binding()?.worktreePath]).toEqual([['/other'], '/other'])

  // If the branch cannot be checked out, the task is not saved.
  await save('/other', 'taken')
  expect([page.dialogs.task.error(), page.tasks.active()?.workingBranch]).toEqual([
    'It is taken.',
    values.workingBranch,
  ])

  // The user's main checkout cannot become a task's worktree.
  const detectDirectory: DesktopBridge['workspace']['detectDirectory'] = async () => ({
    ok: true,
    path: '/repo',
    setupMode: 'existing-repo',
    isMainWorktree: true,
  })
  Object.assign(kit.main.bridge.workspace, { detectDirectory })
  await save('/repo')
  expect(setups).toMatchObject([{ taskId: task.id, existingRepoPath: '/repo', setupMode: 'existing-repo' }])

  type('Work')
  await turn(1)
  taskDialog.openEditTask(task)
  expect([page.dialogs.task.open(), page.tasks.error()]).toEqual([
    false,
    'This task is running. Wait for it to finish before editing.',
  ])
})

test('a move to another place names what stays behind, and pushes commits first', async () => {
  const work = { ahead: 2, files: ['notes.txt'] }
  const asked: string[] = []
  const workspace: Partial<DesktopBridge['workspace']> = {
    getGitInfo: async () =>
      ({ ahead: work.ahead, behind: 0, changedFiles: work.files.map((path) => ({ path })) }) as TaskGitInfo,
    syncMergeTask: async ({ targetRemoteBranch, push }) => {
      asked.push(`push ${push} ${targetRemoteBranch}`)
      return { ok: false, steps: [], error: 'No network.' }
    },
    detectDirectory: async () => {
      asked.push('move')
      return { ok: false, path: '', error: 'Not there.' }
    },
  }
  const { page, taskDialog, task } = await open(workspace, asked)
  const save = async () => {
    asked.length = 0
    taskDialog.openEditTask(task)
    const workspace = { ...values.workspace, directoryPath: '/other' }
    await taskDialog.saveTask(() => ({ ...values, workspace }))
    return [...asked, page.dialogs.task.error()]
  }
  const [question, ...after] = await save()
  expect(question).toMatch(
    /^Save task changes\?\n\nThis stays in \/tree\/.* not pushed: 2\. .*: notes\.txt\./,
  )
  expect(after).toEqual(['move', 'Not there.'])
  work.files = []
  expect(await save()).toEqual([
    expect.stringMatching(new RegExp(`^Push .* to origin/${task.workingBranch} first\\?`)),
    'Save task changes?',
    `push true origin/${task.workingBranch}`,
    'No network.',
  ])
})

test('a save whose dialog is closed during the check asks nothing, and saves no other task', async () => {
  let onCheck = () => {}
  const getGitInfo = async () => {
    onCheck()
    return { ahead: 0, behind: 0, changedFiles: [{ path: 'notes.txt' }] } as TaskGitInfo
  }
  const asked: string[] = []
  const { page, taskDialog, task } = await open({ getGitInfo }, asked)
  taskDialog.openEditTask(task)
  onCheck = () => {
    taskDialog.closeTaskDialog()
    taskDialog.openEditTask({ ...task, id: 'another' })
  }
  const workspace = { ...values.workspace, directoryPath: '/other' }
  await taskDialog.saveTask(() => ({ ...values, workspace }))
  expect([asked, page.dialogs.task.open(), page.dialogs.task.error()]).toEqual([[], true, ''])
})

test('an edited task or workflow keeps what others have changed since its dialog opened', async () => {
  const { page, taskDialog, workflowActions, task } = await open()
  const { token } = page.session.authSession()!.session
  const { projectId, workflowId, id } = task
  const { dialogs } = page
  taskDialog.openEditTask(task)
  await updateTask(token, projectId, workflowId, id, { workingBranch: 'task/theirs' })
  const branches = createBranchChoice(
    () => dialogs.task.editing() ?? undefined,
    () => ['origin/main'],
  )
  await taskDialog.saveTask(() => ({ ...values, ...branches.values(), workspace: undefined }))
  expect(page.tasks.active()).toMatchObject({ title: 'New', workingBranch: 'task/theirs' })

  workflowActions.openEditWorkflow(page.workflows.active()!)
  const theirs = { name: 'Main', description: 'Theirs', workflowRules: '' }
  await updateWorkflow(token, projectId, workflowId, theirs)
  const { workflow } = dialogs
  await workflowActions.saveWorkflow(() => ({ ...theirs, ...workflow.editing(), name: 'Mine' }))
  expect(page.workflows.active()).toMatchObject({ name: 'Mine', description: 'Theirs', workflowRules: '' })
})
