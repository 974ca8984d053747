import { createTaskMap } from '../lib/task-map.ts'
import type { OpenFileDiff, TaskMessagePageState, TaskTurnState } from '../turns/records.ts'

/** Data about each task that is kept while another task is selected. */
export function createTaskRecords() {
  return {
    /** The running turn of each task (the agent's work on one prompt). There is no entry for a task whose agent is
     * idle. */
    taskTurnRuntimeByTask: createTaskMap<TaskTurnState>(),
    messagePageByTask: createTaskMap<TaskMessagePageState>(),
    /** The file whose diff is open in the overview (the panel beside the conversation), for each task. */
    fileDiffByTask: createTaskMap<OpenFileDiff>(),
  }
}
