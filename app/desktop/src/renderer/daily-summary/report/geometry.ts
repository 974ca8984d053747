import type { DailySummaryActivityPoint } from '../records.ts'

/** Sizes of the ring-shaped chart, in units of its SVG view box. The browser scales the chart to the width of its
 * panel. */

export const DONUT = { size: 120, radius: 46, width: 12 }

export interface Arc {
  length: number
  /** Where the arc starts, as a distance along the ring, clockwise from the top. */
  offset: number
  /** Length of the ring without this arc. */
  rest: number
}

/** Returns one arc for each value. The arcs follow each other clockwise and fill the whole ring. */
export function createDonutArcs(values: readonly number[]): Arc[] {
  const ring = 2 * Math.PI * DONUT.radius
  const total = values.reduce((sum, value) => sum + value, 0)
  let offset = 0
  return values.map((value) => {
    const length = total > 0 ? (value / total) * ring : 0
    const arc = { length, offset, rest: ring - length }
    offset += length
    return arc
  })
}

export const TREND = { width: 620, height: 210, left: 34, right: 602, top: 20, bottom: 172 }

export type TrendTone = 'task' | 'todo' | 'commit'
type Point = readonly [x: number, y: number]

interface TrendBucket {
  activity: DailySummaryActivityPoint
  x: number
  heights: Record<TrendTone, number>
}

/** Computes the points of the three lines in the trend chart. All lines have the same scale, which ends at the
 * highest number. */
export function createTrend(points: readonly DailySummaryActivityPoint[]) {
  const counts = points.flatMap(({ taskCount, todoCount, commitCount }) => [
    taskCount,
    todoCount,
    commitCount,
  ])
  const max = Math.max(1, ...counts)
  const yOf = (value: number) => TREND.bottom - ((TREND.bottom - TREND.top) * value) / max
  const xOf = (index: number) =>
    points.length > 1
      ? TREND.left + ((TREND.right - TREND.left) * index) / (points.length - 1)
      : (TREND.left + TREND.right) / 2
  const buckets = points.map(
    (activity, index): TrendBucket => ({
      activity,
      x: xOf(index),
      heights: {
        task: yOf(activity.taskCount),
        todo: yOf(activity.todoCount),
        commit: yOf(activity.commitCount),
      },
    }),
  )
  return {
    buckets,
    grid: [0, 0.5, 1].map((ratio) => ({ y: yOf(max * ratio), label: Math.round(max * ratio) })),
    lineOf: (tone: TrendTone) => createLinePath(buckets.map(({ x, heights }) => [x, heights[tone]])),
  }
}

const createLinePath = (points: readonly Point[]): string =>
  points.map(([x, y], index) => `${index ? 'L' : 'M'}${x.toFixed(2)} ${y.toFixed(2)}`).join(' ')
