import type { AuthSession } from '@quillmere/domain/cloud-records'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { type Accessor, createSignal, untrack } from 'solid-js'
import { type LogDetails, type LogLevel, logRendererEvent, messageOf } from '../lib/log.ts'
import { ofTask, withoutTask } from '../lib/task-map.ts'
import { type LocalDocument, openDocument } from '../local/document.ts'
import {
  parseTaskWorkspaceBindings,
  type TaskWorkspaceBindings,
  taskWorkspaceBindingsCacheKey,
} from './bindings-file.ts'

type BindingsFile = LocalDocument<TaskWorkspaceBindings>

interface TaskWorkspaceBindingsController {
  /** Of the signed-in user, by task id. */
  bindings: Accessor<TaskWorkspaceBindings>
  /** To be called whenever the session changes. Reads the user's file the first time. */
  loadForCurrentUser(): Promise<void>
  bindingForTask(taskId: string): TaskWorkspaceBinding | undefined
  setBinding(binding: TaskWorkspaceBinding): void
  removeBinding(taskId: string): void
  removeBindingsForProject(projectId: string): void
  /** Nothing is shown any more; the file stays for the user's next sign-in. */
  reset(): void
}

const none: TaskWorkspaceBindings = Object.freeze({})

/** Which worktree, branch and agent each task uses on this machine. The cloud never learns of it. */
export function createTaskWorkspaceBindingsController(
  authSession: Accessor<AuthSession | null | undefined>,
): TaskWorkspaceBindingsController {
  /** Kept when somebody signs out: they may be back before the last change is on disk. */
  const files = new Map<string, BindingsFile>()
  const [open, setOpen] = createSignal<{ userId: string; file: BindingsFile }>()
  let loading: { file: BindingsFile; done: Promise<void> } | undefined
  const openUserId = () => untrack(open)?.userId ?? ''
  const bindings = () => open()?.file.value() ?? none

  /** Opens the signed-in user's file if it is not the open one. */
  function currentFile(): BindingsFile | undefined {
    const userId = untrack(authSession)?.user.id ?? ''
    if (userId !== openUserId()) setOpen(userId ? { userId, file: fileOf(userId) } : undefined)
    return untrack(open)?.file
  }

  function fileOf(userId: string): BindingsFile {
    const file =
      files.get(userId) ??
      openDocument({
        key: taskWorkspaceBindingsCacheKey(userId),
        parse: parseTaskWorkspaceBindings,
        empty: none,
      })
    files.set(userId, file)
    return file
  }

  async function loadForCurrentUser(): Promise<void> {
    const before = openUserId()
    const file = currentFile()
    const userId = openUserId()
    if (file) {
      loading = loading?.file === file ? loading : { file, done: load(userId, file) }
      await loading.done
    } else if (before) log('info', 'task_bindings_reset', { reason: 'missing_user' })
  }

  async function load(userId: string, file: BindingsFile): Promise<void> {
    log('info', 'task_bindings_load_started', { userId })
    try {
      await file.load()
    } catch (error) {
      loading = undefined
      // Nothing is written before a later change has read the file after all.
      return log('error', 'task_bindings_load_failed', { userId, message: messageOf(error) })
    }
    if (openUserId() === userId)
      log('info', 'task_bindings_load_finished', { userId, count: count(untrack(file.value)) })
    else log('warn', 'task_bindings_load_ignored', { userId, activeUserId: openUserId() })
  }

  /** A change that comes when nobody is signed in any more has no file to go to. */
  async function change(
    event: string,
    details: LogDetails,
    update: (bindings: TaskWorkspaceBindings) => TaskWorkspaceBindings,
  ): Promise<void> {
    const file = currentFile()
    if (!file) return
    const userId = openUserId()
    file.change(update)
    log('info', `${event}_started`, { userId, ...details, count: count(untrack(file.value)) })
    const ok = await file.save()
    log(ok ? 'info' : 'error', `${event}_finished`, { userId, ...details, ok })
  }

  return {
    bindings,
    loadForCurrentUser,
    bindingForTask: (taskId) => ofTask(bindings(), taskId),
    setBinding(binding) {
      const { taskId, projectId, setupStatus, worktreePath } = binding
      void change('task_binding_write', { taskId, projectId, setupStatus, worktreePath }, (current) => ({
        ...current,
        [taskId]: binding,
      }))
    },
    removeBinding(taskId) {
      void change('task_binding_remove', { taskId }, (current) => withoutTask(current, taskId))
    },
    removeBindingsForProject(projectId) {
      void change('task_project_bindings_remove', { projectId }, (current) =>
        Object.fromEntries(Object.entries(current).filter(([, binding]) => binding.projectId !== projectId)),
      )
    },
    reset: () => void setOpen(undefined),
  }
}

const count = (bindings: TaskWorkspaceBindings) => Object.keys(bindings).length

const log = (level: LogLevel, event: string, details: LogDetails) =>
  logRendererEvent(level, 'workspace.bindings.task', event, details)
