import { expect, test } from 'vitest'
import { clampPanelWidth, createPanelLayout } from './panel-layout.ts'

test('a column keeps to its limits and leaves room for the workspace', () => {
  const cases = [
    // Columns: panel, requested width, window width, width of the other column, expected result
    ['project', 131, 1440, 336, 180],
    ['project', 300.4, 1440, 336, 300],
    ['project', 900, 1440, 336, 340],
    ['project', 300, 700, 336, 184],
    ['project', 300, 600, 336, 180],
    ['tasks', 900, 1440, 81, 460],
    ['tasks', 0, 1440, 81, 160],
  ] as const
  for (const [panel, requested, shell, other, width] of cases)
    expect(clampPanelWidth(panel, requested, shell, other), `${panel} ${requested}`).toBe(width)
})

test('a narrow window starts with a collapsed project column', () => {
  expect(createPanelLayout(1179).gridTemplate()).toBe('81px 280px minmax(0, 1fr)')
  const layout = createPanelLayout(1180)
  expect(layout.gridTemplate()).toBe('260px 336px minmax(0, 1fr)')
  layout.togglePanel('tasks')
  expect(layout.navigationRailWidth()).toBe('330px')
  layout.expandCollapsedPanel('tasks')
  expect(layout.tasksCollapsed()).toBe(false)
})
