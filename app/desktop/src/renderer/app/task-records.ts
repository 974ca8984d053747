import { createTaskMap } from '../lib/task-map.ts'
import type { OpenFileDiff, TaskMessagePageState, TaskTurnState } from '../turns/records.ts'

/** Everything that outlives the selection of another task. */
export function createTaskRecords() {
  return {
    /** The prompt turn that runs; none while the task is idle. */
    taskTurnRuntimeByTask: createTaskMap<TaskTurnState>(),
    messagePageByTask: createTaskMap<TaskMessagePageState>(),
    /** The file whose changes the overview shows. */
    fileDiffByTask: createTaskMap<OpenFileDiff>(),
  }
}
