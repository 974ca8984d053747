/** Measures are in pixels, times in milliseconds. A row is never taken for lower than the estimate. */
export const TASK_ROW_ESTIMATE_SIZE = 132
export const TASK_ROW_GAP = 8
export const TASK_RELATIVE_TIME_REFRESH_MS = 60_000
export const TASK_LIST_SCROLLING_CLASS = 'is-scrolling'
/** After this long without a scroll event the list stands still. */
export const TASK_LIST_SCROLL_IDLE_MS = 140
export const TASK_LIST_APPENDING_CLASS = 'is-appending'
