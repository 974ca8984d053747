// The task column on a small test page, in a real browser, with more tasks than any user has.
import type { Task } from '@quillmere/domain/cloud-records'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type {} from '../app/desktop/src/renderer/tasks/testing/page.tsx'
import { openSmallPage } from './testing/small-page.ts'

let small: Awaited<ReturnType<typeof openSmallPage>>
let page: Page

beforeAll(async () => {
  small = await openSmallPage('tasks/testing/index.html', {
    viewport: { width: 1000, height: 800 },
    permissions: ['clipboard-read', 'clipboard-write'],
    reducedMotion: 'reduce',
  })
  page = small.page
})
afterAll(async () => {
  expect(small.problems).toEqual([])
  await small.close()
})

beforeEach(async () => {
  await small.reload()
  await page.locator('.task-list').waitFor()
})

const showTasks = (count: number) =>
  page.evaluate((count) => {
    taskPage.setTasks(Array.from({ length: count }, (_, index) => taskPage.makeTask(index + 1)))
  }, count)
const showTask = (changes: Partial<Task>) =>
  page.evaluate((changes) => taskPage.setTasks([taskPage.makeTask(1, changes)]), changes)
const card = (number: number) =>
  page.locator('.task-card').filter({ has: page.getByRole('heading', { name: `#${number} Task` }) })
/** Returns the button that opens a card's task. */
const title = (number: number) => page.getByRole('button', { name: new RegExp(`^#${number} Task`) })
const settled = () =>
  page.evaluate(
    () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done)))),
  )
const scrollTo = async (top: number) => {
  await page.evaluate((top) => document.querySelector('.task-list')!.scrollTo({ top }), top)
  await settled()
}
const offset = () => page.evaluate(() => document.querySelector('.task-list')!.scrollTop)
const calls = () => page.evaluate(() => taskPage.calls.splice(0))

/** Returns the numbers of the visible cards. Checks that there are no gaps between them. */
async function inView(): Promise<number[]> {
  const cards = await page.evaluate(() => {
    const view = document.querySelector('.task-list')!.getBoundingClientRect()
    return [...document.querySelectorAll('.task-card')]
      .map((card) => ({
        number: Number(/#(\d+)/.exec(card.textContent)![1]),
        box: card.getBoundingClientRect(),
      }))
      .filter(({ box }) => box.bottom > view.top && box.top < view.bottom)
      .map(({ number, box: { top, bottom } }) => ({ number, top, bottom }))
  })
  for (const [index, { top }] of cards.entries())
    if (index) expect(top - cards[index - 1]!.bottom).toBeCloseTo(8)
  return cards.map(({ number }) => number)
}

test('of thousands of tasks only those around the view exist, each in its place', async () => {
  await showTasks(5000)
  expect(await inView()).toEqual([1, 2, 3, 4, 5])
  await scrollTo(300_000)
  const [first] = await inView()
  expect(await page.locator('.task-card').count()).toBeLessThan(30)

  // The cards above turn out to be higher than estimated. All the same, the visible cards must not move.
  for (let step = 0; step < 40; step++) {
    const top = async () => (await card(first!).boundingBox())!.y
    const before = await top()
    await scrollTo((await offset()) + (step % 2 ? 100 : -140))
    expect((await top()) - before).toBeCloseTo(step % 2 ? -100 : 140, 0)
    await inView()
  }
  await scrollTo(10_000_000)
  expect((await inView()).at(-1)).toBe(5000)
})

test('cards move with their tasks, and keep the focus', async () => {
  await showTasks(500)
  await title(3).focus()
  await page.evaluate(() => {
    document.activeElement!.id = 'the-same'
    const [first, second, third, ...others] = taskPage.tasks()
    taskPage.setTasks([{ ...third!, title: 'Task with another title' }, first!, second!, ...others])
  })
  await settled()
  expect(await inView()).toEqual([3, 1, 2, 4, 5])
  const focused = page.locator('#the-same:focus')
  expect(await focused.innerText()).toContain('Task with another title')

  await scrollTo(30_000)
  expect(await focused.count()).toBe(1)
  await page.keyboard.press('ArrowRight')
  await settled()
  expect(await inView()).toContain(3)

  await scrollTo(30_000)
  await page.evaluate(() => taskPage.setState('listKey', 'another list'))
  await settled()
  expect(await offset()).toBe(0)
})

test('a further page leaves the list where it is, also when it fails', async () => {
  await showTasks(20)
  await page.evaluate(() => {
    taskPage.setState('hasMore', true)
  })
  const more = page.getByRole('button', { name: 'Load more' })
  // Scroll to the end twice: the last cards get their real height only when they are visible, which makes the list
  // longer.
  for (let times = 0; times < 2; times++) await scrollTo(10_000)
  const before = await offset()
  await more.click()
  await settled()
  expect(await offset()).toBe(before)

  await page.evaluate(() =>
    taskPage.onLoadMore(async () => {
      const more = Array.from({ length: 20 }, (_, index) => taskPage.makeTask(21 + index))
      taskPage.setTasks([...taskPage.tasks(), ...more])
      taskPage.setState('hasMore', false)
    }),
  )
  await more.focus()
  await page.keyboard.press('Enter')
  await settled()
  expect(await title(21).evaluate((element) => element === document.activeElement)).toBe(true)
  expect(await inView()).toContain(20)
  expect(await more.count()).toBe(0)
})

test.each<[string, Partial<Task>, string[]]>([
  ['active', {}, ['TOP', 'Edit', 'Mark review', 'Archive', 'Finish', 'Destroy']],
  ['active test', { type: 'test', isTop: true }, ['Unpin', 'Edit', 'Archive', 'Finish', 'Destroy']],
  ['reviewed', { status: 'review' }, ['TOP', 'Resume', 'Archive', 'Finish', 'Destroy']],
  ['finished', { status: 'finished' }, ['TOP', 'Restore', 'Destroy']],
  ['archived', { status: 'archived' }, ['TOP', 'Restore', 'Destroy']],
  ['foreign', { canEdit: false }, ['View only']],
])('the menu of a task that is %s', async (_, changes, entries) => {
  await showTask(changes)
  await page.getByRole('button', { name: 'Task actions' }).click()
  expect(await page.getByRole('menuitem').allInnerTexts()).toEqual(entries)
})

test('a card is worked with the keyboard alone', async () => {
  await showTasks(3)
  await title(1).focus()
  await page.keyboard.press(' ')
  expect(await page.locator('.task-card.active').innerText()).toContain('#1 Task')

  // The whole list is one Tab stop. The right arrow key moves the focus from a card to its buttons.
  const menuButton = card(1).getByRole('button', { name: 'Task actions' })
  for (const key of ['ArrowUp', 'ArrowUp', 'Tab', 'Shift+Tab']) await page.keyboard.press(key)
  expect(await title(1).evaluate((title) => title === document.activeElement)).toBe(true)
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Enter')
  await page.keyboard.press('End')
  await page.keyboard.press('ArrowUp')
  expect(await page.locator(':focus').innerText()).toBe('Finish')
  await page.keyboard.press('Escape')
  expect(await menuButton.evaluate((button) => button === document.activeElement)).toBe(true)
  expect(await page.getByRole('menu').count()).toBe(0)

  await page.keyboard.press('Enter')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  expect(await calls()).toEqual([['edit', 'task-1']])
  expect(await page.locator('.task-card.active').count()).toBe(1)

  await card(2).getByRole('button', { name: 'Copy branch name' }).press('Enter')
  await expect.poll(() => card(2).getByTitle('Copied').count()).toBe(1)
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('task/2')
  expect(await page.locator('.task-card.active').innerText()).toContain('#1 Task')
})

test('a menu stays inside the window, and goes when its card is scrolled away', async () => {
  await showTasks(50)
  const menu = page.getByRole('menu')
  await page.getByRole('button', { name: 'Task actions' }).nth(4).click()
  await settled()
  const { y, height } = (await menu.boundingBox())!
  expect(y + height).toBeLessThanOrEqual(800)
  await scrollTo(200)
  expect(await menu.count()).toBe(0)
  expect(await offset()).toBe(200)
})

test('a conversation that scrolls by itself takes away neither a tip nor the menu of a card that has moved', async () => {
  await showTasks(5)
  const scrollElsewhere = () =>
    page.evaluate(() => {
      document.body.appendChild(document.createElement('p')).dispatchEvent(new Event('scroll'))
    })
  await page.getByRole('button', { name: 'Create task' }).hover()
  await scrollElsewhere()
  expect(await page.locator('.tip').isVisible()).toBe(true)

  const actions = card(2).getByRole('button', { name: 'Task actions' })
  await actions.click()
  await settled()
  const place = async () => (await page.getByRole('menu').boundingBox())!.y - (await actions.boundingBox())!.y
  const before = await place()
  await page.evaluate(() => taskPage.setTasks([taskPage.makeTask(10), ...taskPage.tasks()]))
  await scrollElsewhere()
  await settled()
  expect(await place()).toBeCloseTo(before)
})

test('only the owner of a task is told that it works, and cannot edit it then', async () => {
  await showTasks(1)
  await page.evaluate(() => taskPage.setState('workingTasks', ['task-1']))
  const edit = page.getByRole('menuitem', { name: 'Edit' })
  expect(await page.getByLabel('Task is working').count()).toBe(1)
  await page.getByRole('button', { name: 'Task actions' }).click()
  expect(await edit.getAttribute('aria-disabled')).toBe('true')

  await page.evaluate(() => taskPage.setState('currentUserId', 'bob'))
  expect(await page.getByLabel('Task is working').count()).toBe(0)
  expect(await edit.getAttribute('aria-disabled')).toBe('false')
})

test('creating a task leads past what is in its way', async () => {
  const create = page.getByRole('button', { name: 'Create task' })
  await page.getByRole('button', { name: 'Filter' }).click()
  await page.evaluate(() => taskPage.setState({ taskStatusFilter: 'finished', searchQuery: ' ' }))
  expect(await page.getByRole('button', { name: 'Filter' }).innerText()).toContain('1')
  await create.click()
  expect(await calls()).toEqual([['create']])
  expect(await page.getByRole('button', { name: 'Filter' }).innerText()).toBe('Filter')

  await page.evaluate(() => taskPage.setState('canCreateTask', false))
  expect(await create.isDisabled()).toBe(true)

  await page.evaluate(() => {
    taskPage.setState('workflowRequired', true)
    taskPage.layout.setTasksCollapsed(true)
  })
  await page.getByRole('button', { name: 'Create a workflow before' }).click({ force: true })
  expect(await page.getByRole('button', { name: 'Filter' }).getAttribute('aria-expanded')).toBe('true')
  const pulses = () =>
    page
      .locator('.workflow-slot')
      .evaluate((slot) => slot.getAnimations().map(({ currentTime }) => currentTime))
  expect(await pulses()).toHaveLength(1)
  expect(await calls()).toEqual([])
})
