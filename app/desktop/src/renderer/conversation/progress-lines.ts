import type { AgentProgressLevel } from '@quillmere/domain/agent-turn'
import { onCleanup, untrack } from 'solid-js'
import { recordRendererPerfCounter } from '../lib/performance.ts'
import { cancelRendererTask, cancelRendererTasks, scheduleRendererTask } from '../lib/scheduler.ts'
import { createTaskMap } from '../lib/task-map.ts'

export interface CodexProgressLine {
  id: string
  level: AgentProgressLevel
  text: string
  at: number
}

type CodexProgressStatus = 'starting' | 'working' | 'success' | 'error'

/** What a running turn has told so far. Times are epoch milliseconds. */
export interface CodexProgressState {
  taskId: string
  status: CodexProgressStatus
  title: string
  /** The newest ones, the oldest first. */
  lines: CodexProgressLine[]
  startedAt: number
  updatedAt: number
  /** Moves on while the turn runs, also without news. */
  heartbeatAt: number
  threadId?: string
}

export interface CodexProgressDecision {
  ignore: boolean
  status: CodexProgressStatus | 'idle'
  keepHeartbeat: boolean
}

interface Options {
  /** How long a finished record stays unless the caller says otherwise. */
  hideDelayMs: number
  heartbeatMs: number
  isTaskRunning: (taskId: string) => boolean
}

const MAX_LINES = 18
const PROGRESS_TASK_PREFIX = 'codex-progress:'

interface News {
  level: AgentProgressLevel
  message: string
  threadId?: string
  /** The last line of a turn. */
  terminal?: boolean
}

/** Keeps a short log of progress lines for each running task turn. */
export function createCodexProgressController({ hideDelayMs, heartbeatMs, isTaskRunning }: Options) {
  const records = createTaskMap<CodexProgressState>()
  const hideTimers = new Map<string, ReturnType<typeof setTimeout>>()
  const heartbeatTimers = new Map<string, ReturnType<typeof setInterval>>()
  const pendingProgress = new Map<string, News>()

  function begin(taskId: string, message: string): void {
    if (!taskId || !message.trim()) return
    // What still waits belongs to the turn before.
    dropPending(taskId)
    stopHiding(taskId)
    const now = Date.now()
    records.set(taskId, {
      taskId,
      status: 'starting',
      title: 'Codex',
      lines: [{ id: `progress-${now}`, level: 'info', text: message, at: now }],
      startedAt: now,
      updatedAt: now,
      heartbeatAt: now,
    })
    startHeartbeat(taskId)
  }

  /** Of the lines within one frame the newest counts, but none after the last line of the turn. */
  function scheduleUpdate(
    taskId: string,
    level: AgentProgressLevel,
    message: string,
    threadId?: string,
    terminal?: boolean,
  ): void {
    if (!taskId || !message.trim()) return
    if (pendingProgress.get(taskId)?.terminal && !terminal) {
      recordRendererPerfCounter('codex_progress.ignored_after_pending_terminal')
      return
    }
    pendingProgress.set(taskId, { level, message, threadId, terminal })
    recordRendererPerfCounter('codex_progress.scheduled')
    scheduleRendererTask({
      key: PROGRESS_TASK_PREFIX + taskId,
      task: () => applyPending(taskId),
      runWhen: 'frame',
    })
  }

  function applyPending(taskId: string): void {
    const news = pendingProgress.get(taskId)
    pendingProgress.delete(taskId)
    if (news) apply(taskId, news)
  }

  function update(
    taskId: string,
    level: AgentProgressLevel,
    message: string,
    threadId?: string,
    terminal?: boolean,
  ): void {
    // What waits for the next frame is older.
    cancelRendererTask(PROGRESS_TASK_PREFIX + taskId)
    applyPending(taskId)
    apply(taskId, { level, message, threadId, terminal })
  }

  function apply(taskId: string, { level, message, threadId, terminal = false }: News): void {
    if (!taskId || !message.trim()) return
    const held = untrack(() => records.get(taskId))
    const taskRunning = untrack(() => isTaskRunning(taskId))
    const { ignore, status, keepHeartbeat } = decideCodexProgressUpdate({
      level,
      terminal,
      taskRunning,
      existingStatus: held?.status,
    })
    if (ignore || status === 'idle') {
      recordRendererPerfCounter('codex_progress.ignored_idle_nonterminal_error')
      return
    }
    // A line that comes after the end of its turn must not keep the record on the screen.
    if (taskRunning) stopHiding(taskId)
    else if (!hideTimers.has(taskId)) scheduleClear(taskId)
    const now = Date.now()
    const lines = held?.lines ?? []
    const id = `progress-${now}-${Math.random().toString(36).slice(2, 7)}`
    records.set(taskId, {
      taskId,
      status,
      title: 'Codex',
      lines:
        lines.at(-1)?.text === message
          ? lines
          : [...lines, { id, level, text: message, at: now }].slice(-MAX_LINES),
      startedAt: held?.startedAt ?? now,
      updatedAt: now,
      heartbeatAt: now,
      threadId: threadId || held?.threadId,
    })
    recordRendererPerfCounter('codex_progress.updated')
    if (keepHeartbeat) startHeartbeat(taskId)
    else stopHeartbeat(taskId)
  }

  function startHeartbeat(taskId: string): void {
    if (heartbeatTimers.has(taskId)) return
    const beat = () => {
      const record = records.get(taskId)
      const unfinished = record?.status === 'starting' || record?.status === 'working'
      if (!record || (!unfinished && !isTaskRunning(taskId))) stopHeartbeat(taskId)
      else records.set(taskId, { ...record, heartbeatAt: Date.now() })
    }
    heartbeatTimers.set(taskId, setInterval(beat, heartbeatMs))
  }
  function stopHeartbeat(taskId: string): void {
    clearInterval(heartbeatTimers.get(taskId))
    heartbeatTimers.delete(taskId)
  }

  function scheduleClear(taskId: string, delay = hideDelayMs): void {
    if (!taskId) return
    stopHiding(taskId)
    hideTimers.set(
      taskId,
      setTimeout(() => clear(taskId), delay),
    )
  }
  function stopHiding(taskId: string): void {
    clearTimeout(hideTimers.get(taskId))
    hideTimers.delete(taskId)
  }

  function dropPending(taskId: string): void {
    pendingProgress.delete(taskId)
    cancelRendererTask(PROGRESS_TASK_PREFIX + taskId)
  }

  function clear(taskId: string): void {
    dropPending(taskId)
    stopHiding(taskId)
    stopHeartbeat(taskId)
    records.delete(taskId)
  }

  function clearAll(): void {
    for (const taskId of [...hideTimers.keys()]) stopHiding(taskId)
    for (const taskId of [...heartbeatTimers.keys()]) stopHeartbeat(taskId)
    pendingProgress.clear()
    cancelRendererTasks(PROGRESS_TASK_PREFIX)
    records.clear()
  }
  onCleanup(clearAll)

  return {
    progressByTask: records.all,
    progressForTask: records.get,
    begin,
    scheduleUpdate,
    update,
    scheduleClear,
    clear,
    clearAll,
  }
}

export function decideCodexProgressUpdate(input: {
  level: AgentProgressLevel
  terminal: boolean
  taskRunning: boolean
  existingStatus?: CodexProgressStatus
}): CodexProgressDecision {
  const { level, terminal, taskRunning, existingStatus } = input
  if (level === 'error' && !terminal && !taskRunning)
    return { ignore: true, status: existingStatus ?? 'idle', keepHeartbeat: false }
  const done = terminal || level === 'success'
  return { ignore: false, status: statusAfter(), keepHeartbeat: !done }

  function statusAfter(): CodexProgressStatus {
    if (done) return level === 'error' ? 'error' : 'success'
    return existingStatus === 'starting' && taskRunning ? 'starting' : 'working'
  }
}
