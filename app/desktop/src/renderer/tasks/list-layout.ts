/** Sizes are in pixels, times in milliseconds. The estimate is also the minimum height of a row. */
export const TASK_ROW_ESTIMATE_SIZE = 132
export const TASK_ROW_GAP = 8
export const TASK_RELATIVE_TIME_REFRESH_MS = 60_000
export const TASK_LIST_SCROLLING_CLASS = 'is-scrolling'
/** Time after the last scroll event until the list counts as idle. */
export const TASK_LIST_SCROLL_IDLE_MS = 140
export const TASK_LIST_APPENDING_CLASS = 'is-appending'
