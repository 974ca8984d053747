/** Sizes and times of the task list, in pixels and milliseconds. `TASK_ROW_ESTIMATE_SIZE` is the expected height of a
 * card, and also its minimum height. */
export const TASK_ROW_ESTIMATE_SIZE = 132
export const TASK_ROW_GAP = 8
export const TASK_RELATIVE_TIME_REFRESH_MS = 60_000
export const TASK_LIST_SCROLLING_CLASS = 'is-scrolling'
/** The list is considered idle when there was no scroll event for this time. */
export const TASK_LIST_SCROLL_IDLE_MS = 140
export const TASK_LIST_APPENDING_CLASS = 'is-appending'
