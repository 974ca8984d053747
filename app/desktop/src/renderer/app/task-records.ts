import { createTaskMap } from '../lib/task-map.ts'
import type { OpenFileDiff, TaskMessagePageState, TaskTurnState } from '../turns/records.ts'

/** State of tasks that is kept when another task is selected. */
export function createTaskRecords() {
  return {
    /** The running turn. Not set while the task is idle. */
    taskTurnRuntimeByTask: createTaskMap<TaskTurnState>(),
    messagePageByTask: createTaskMap<TaskMessagePageState>(),
    /** The file whose diff the overview shows. */
    fileDiffByTask: createTaskMap<OpenFileDiff>(),
  }
}
