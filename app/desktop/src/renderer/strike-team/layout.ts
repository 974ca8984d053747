/** A grid for the cards of the page. The command card takes a block of several cells, and each of the eight agents
 * has one cell. */
interface StrikeTeamLayout {
  id: string
  columns: number
  rows: number
  commandColumn: number
  commandRow: number
  commandColumnSpan: number
  commandRowSpan: number
}

const layout = (
  columns: number,
  rows: number,
  [commandColumn, commandRow]: [number, number],
  [commandColumnSpan, commandRowSpan]: [number, number],
): StrikeTeamLayout => ({
  id: `${columns}x${rows}`,
  columns,
  rows,
  commandColumn,
  commandRow,
  commandColumnSpan,
  commandRowSpan,
})

export const DEFAULT_STRIKE_TEAM_LAYOUT = layout(4, 3, [3, 2], [2, 2])

/** The layouts from which the page selects the one that suits the window best. If several are equally good, the first
 * one is used. */
const STRIKE_TEAM_LAYOUTS = [
  layout(2, 7, [1, 5], [2, 3]),
  layout(3, 4, [2, 3], [2, 2]),
  DEFAULT_STRIKE_TEAM_LAYOUT,
  layout(6, 2, [5, 1], [2, 2]),
]

export const GRID_GAP = 12
export const MIN_AGENT_HEIGHT = 230
const MIN_AGENT_WIDTH = 240
/** Limits for the width of an agent's card divided by its height. */
const STRIKE_TEAM_AGENT_ASPECT_RANGE = { min: 0.78, target: 1.3, max: 1.9 }

/** Returns how badly a layout suits an area of the given size: the lower, the better. The number grows if the cards
 * are narrow or have unusual proportions, and if the user would have to scroll. */
function layoutScore({ columns, rows }: StrikeTeamLayout, width: number, height: number): number {
  const cellWidth = Math.max(1, width - GRID_GAP * (columns - 1)) / columns
  const cellHeight = Math.max(MIN_AGENT_HEIGHT, Math.max(1, height - GRID_GAP * (rows - 1)) / rows)
  const aspect = cellWidth / cellHeight
  const { min, target, max } = STRIKE_TEAM_AGENT_ASPECT_RANGE
  const overflow = Math.max(0, min - aspect, aspect - max)
  const neededHeight = cellHeight * rows + GRID_GAP * (rows - 1)
  return (
    Math.abs(Math.log(aspect / target)) +
    4 * overflow +
    3 * (Math.max(0, MIN_AGENT_WIDTH - cellWidth) / MIN_AGENT_WIDTH) +
    0.55 * (Math.max(0, neededHeight - height) / Math.max(1, height))
  )
}

export const selectStrikeTeamLayout = (width: number, height: number): StrikeTeamLayout =>
  STRIKE_TEAM_LAYOUTS.reduce((best, next) =>
    layoutScore(next, width, height) < layoutScore(best, width, height) ? next : best,
  )
