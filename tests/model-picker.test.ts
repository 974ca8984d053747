// The model picker on a small test page, in a real browser.
import { resolvePersistedAgentSelection } from '@quillmere/domain/selection'
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type {} from '../app/desktop/src/renderer/models/picker/testing/page.tsx'
import { answer } from './testing/questions.ts'
import { openSmallPage } from './testing/small-page.ts'

let small: Awaited<ReturnType<typeof openSmallPage>>
let page: Page

beforeAll(async () => {
  small = await openSmallPage('models/picker/testing/index.html')
  page = small.page
})
afterAll(async () => {
  expect(small.problems).toEqual([])
  await small.close()
})

beforeEach(async () => {
  await page.setViewportSize({ width: 1200, height: 760 })
  await small.reload()
  await trigger().waitFor()
})

const trigger = (within: Page | Locator = page.locator('#bare')) =>
  within.getByRole('button', { name: 'Agent Client, Model Provider' })
const popover = () => page.getByRole('dialog', { name: 'Model selection' })
const column = (name: string) => popover().getByRole('region', { name, exact: true })
const row = (name: string, label: string) => column(name).getByRole('button').filter({ hasText: label })
const apply = () => popover().getByRole('button', { name: 'Apply' })
const applied = () => page.evaluate(() => pickerPage.applied)
const hasFocus = (element: Locator) => element.evaluate((node) => node === document.activeElement)

test('a choice is put together step by step, and its owner gets it once', async () => {
  expect(await trigger().innerText()).toMatch(/Codex\s+ZevaVADUvu\s+GPT-5.6 Sol\s+Max/)
  await trigger().click()
  await row('Agent Client', 'Claude Code').click()
  expect(await apply().isDisabled()).toBe(true)
  await row('Model Provider', 'Local').click()
  await row('Provider Model', 'CC Opus-4.8').click()
  await popover().getByRole('radio', { name: 'Max' }).click()
  await apply().click()

  expect(await popover().count()).toBe(0)
  expect(await hasFocus(trigger())).toBe(true)
  const [selection, ...more] = await applied()
  expect(more).toEqual([])
  expect(resolvePersistedAgentSelection({ selection })).toMatchObject({
    ok: true,
    legacy: { model: 'claude-opus-4-8-claude-code', thinkingLevel: 'max' },
  })
  expect(await trigger().innerText()).toMatch(/Claude Code\s+Local\s+CC Opus-4.8\s+Max/)
})

test('leaving without applying changes nothing', async () => {
  const ways = [
    () => popover().getByRole('button', { name: 'Cancel' }).click(),
    () => page.keyboard.press('Escape'),
    () => page.mouse.click(1180, 20),
    () => trigger().click(),
  ]
  for (const leave of ways) {
    await trigger().click()
    expect(await row('Provider Model', 'GPT-5.6 Sol').getAttribute('aria-pressed')).toBe('true')
    await row('Provider Model', 'GPT-5.6 Luna').click()
    await leave()
    expect(await popover().count()).toBe(0)
  }
  expect(await applied()).toEqual([])
})

test('while its owner is at work nothing is applied, and the pending choice stays', async () => {
  const setDisabled = (disabled: boolean) =>
    page.evaluate((disabled) => pickerPage.setOwner({ disabled }), disabled)
  await trigger().click()
  await row('Provider Model', 'GPT-5.6 Luna').click()
  await setDisabled(true)
  expect(await apply().isDisabled()).toBe(true)
  await setDisabled(false)
  await apply().click()
  expect(await applied()).toHaveLength(1)
})

test('the trigger names what will run, also when the older fields disagree', async () => {
  const shown = async (owner: object) => {
    await page.evaluate((fields) => pickerPage.setOwner({ selection: undefined, ...fields }), owner)
    return (await trigger().innerText()).replace(/\s+/g, ' ')
  }
  const older = { model: 'gpt-5.5-zevavaduvu', thinkingLevel: 'low' }
  const selection = {
    version: 2,
    runtimeId: 'codex',
    providerId: 'custom-provider:lab',
    modelId: 'custom:glm',
    parameters: { effort: 'max' },
  } as const
  expect(await shown({ ...older, selection })).toBe(
    'Codex My own lab with a rather long name GLM at home Max',
  )
  expect(await shown(older)).toBe('Codex ZevaVADUvu GPT-5.5 Light')
  expect(await shown({ ...older, selection: { ...selection, modelId: 'custom:gone' } })).toBe(
    'Model no longer available',
  )
  expect(await shown({ ...older, model: 'custom:gone' })).toBe('Model no longer available')
  expect(await shown({ ...older, model: 'gpt-5.5' })).toBe('Codex ZevaVADUvu GPT-5.5 Light')
})

test("moving to OpenRouter asks first, in the user's language", async () => {
  await page.evaluate(() => pickerPage.setLanguage('en-US'))
  await trigger().click()
  await row('Model Provider', 'OpenRouter').click()
  await row('Provider Model', 'GLM-5.2').click()
  await apply().click()
  await page.getByText('OpenRouter is usually more expensive.').waitFor()
  await answer(page, 'Cancel')
  expect(await row('Provider Model', 'GLM-5.2').getAttribute('aria-pressed')).toBe('true')
  expect(await popover().getByRole('alert').count()).toBe(0)
  expect(await applied()).toEqual([])

  await page.evaluate(() => pickerPage.setLanguage('zh-CN'))
  expect(await column('Provider Model').innerText()).toContain('参考价')
  await apply().click()
  await page.getByText('是否继续？').waitFor()
  await answer(page, 'Apply')
  expect(await applied()).toMatchObject([{ modelId: 'glm-5.2-openrouter', parameters: { effort: 'max' } }])

  await trigger().click()
  await row('Provider Model', 'Kimi K3').click()
  await apply().click()
  expect(await applied()).toHaveLength(2)
})

test('a catalog that arrives meanwhile changes the rows and leaves the pending choice', async () => {
  await trigger().click()
  await row('Provider Model', 'GPT-5.6 Luna').click()
  await popover().getByRole('radio', { name: 'High', exact: true }).click()
  const { catalog } = await page.evaluate(() => {
    const catalog = structuredClone(pickerPage.bootstrapCatalog)
    const models = catalog.runtimes[0]!.providers[0]!.models
    models.find(({ id }) => id.includes('luna'))!.availability = 'unavailable'
    models.find(({ id }) => id.includes('terra'))!.label = 'Terra Nova'
    pickerPage.setCatalog(catalog)
    return { catalog }
  })
  expect(catalog.schemaVersion).toBe(2)
  expect(await row('Provider Model', 'Terra Nova').isEnabled()).toBe(true)
  expect(await row('Provider Model', 'GPT-5.6 Luna').getAttribute('aria-pressed')).toBe('true')
  expect(await popover().getByRole('radio', { name: 'High', exact: true }).isChecked()).toBe(true)
  await apply().click()
  expect(await popover().getByRole('alert').innerText()).toBe(
    'Provider Model gpt-5.6-luna-zevavaduvu is unavailable.',
  )
  expect(await applied()).toEqual([])

  await page.evaluate(() => pickerPage.setCatalog({ runtimes: 'broken' }))
  expect(await row('Provider Model', 'GPT-5.6 Luna').isEnabled()).toBe(true)
})

test('every kind of parameter has its editor', async () => {
  await page.evaluate(() => {
    const registry = structuredClone(pickerPage.registry())
    const [sol, , terra] = registry.runtimes[0]!.providers[0]!.models
    sol!.parameters = [
      {
        id: 'speed',
        label: 'Speed',
        kind: 'enum',
        required: true,
        options: [
          { id: 'slow', label: 'Slow', upstreamValue: 's' },
          { id: 'fast', label: 'Fast', upstreamValue: 'f' },
        ],
      },
      { id: 'search', label: 'Search', kind: 'boolean', required: false },
      { id: 'budget', label: 'Budget', kind: 'number', required: false, max: 10 },
      { id: 'note', label: 'Note', kind: 'string', required: false },
    ]
    sol!.defaultParameters = { speed: 'fast', budget: 5 }
    terra!.parameters = []
    terra!.defaultParameters = {}
    pickerPage.setRegistry(registry)
  })
  await trigger().click()
  await row('Provider Model', 'GPT-5.6 Terra').click()
  expect(await popover().getByText('No parameters').count()).toBe(1)
  await row('Provider Model', 'GPT-5.6 Sol').click()
  const speed = popover().getByLabel('Speed')
  expect(await speed.inputValue()).toBe('fast')
  await speed.selectOption('Slow')
  await popover().getByLabel('Search').check()
  await popover().getByLabel('Note').fill('brief')
  await popover().getByLabel('Budget').fill('11')
  await apply().click()
  expect(await popover().getByRole('alert').innerText()).toBe('Parameter budget has an invalid value.')
  await popover().getByLabel('Budget').fill('')
  await apply().click()
  expect(await applied()).toMatchObject([
    { parameters: { speed: 'slow', search: true, note: 'brief', budget: 0 } },
  ])
})

test('inside a dialog the keyboard is enough, and nothing of it reaches the dialog', async () => {
  await page.evaluate(() => pickerPage.setDialogOpen(true))
  const dialog = page.getByRole('dialog', { name: 'Role' })
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await popover().waitFor()
  expect(await hasFocus(row('Agent Client', 'Codex'))).toBe(true)
  await page.evaluate(() => pickerPage.dialogEvents.splice(0))

  await page.keyboard.press('Shift+Tab')
  expect(await hasFocus(apply())).toBe(true)
  await page.keyboard.press('Tab')
  expect(await hasFocus(row('Agent Client', 'Codex'))).toBe(true)
  for (const key of ['Tab', 'Tab', 'End', 'ArrowUp', 'Enter']) await page.keyboard.press(key)
  expect(await row('Model Provider', 'Local').getAttribute('aria-pressed')).toBe('true')
  for (const key of ['Tab', 'Tab', 'Enter', 'End', 'Enter']) await page.keyboard.press(key)
  await popover().click({ position: { x: 5, y: 5 } })
  expect(await page.evaluate(() => pickerPage.dialogEvents)).toEqual([])

  await page.keyboard.press('Escape')
  expect([await popover().count(), await dialog.count()]).toEqual([0, 1])
  expect(await hasFocus(trigger(dialog))).toBe(true)
  await page.keyboard.press('Escape')
  expect(await dialog.count()).toBe(0)
})

test('a narrow window shows one step at a time, and the focus goes along', async () => {
  await page.setViewportSize({ width: 680, height: 700 })
  await trigger().click()
  expect((await popover().boundingBox())!.width).toBe(360)
  const shown = () => popover().getByRole('heading').innerText()
  expect(await popover().getByRole('button', { name: 'Back' }).isDisabled()).toBe(true)
  for (const title of ['Model Provider', 'Provider Model', 'Options']) {
    await page.keyboard.press('Enter')
    expect(await shown()).toBe(title)
    await expectInPlace(title)
  }
  await page.keyboard.press('Home')
  expect(await popover().getByRole('radio', { name: 'Light' }).isChecked()).toBe(true)
  for (const title of ['Provider Model', 'Model Provider', 'Agent Client']) {
    await popover().getByRole('button', { name: 'Back' }).click()
    expect(await shown()).toBe(title)
  }
  expect(await hasFocus(row('Agent Client', 'Codex'))).toBe(true)
})

const settled = () =>
  page.evaluate(
    () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done)))),
  )
/** Checks that the popover is inside the window and does not cover the button that opens it. */
const expectInPlace = async (what: string) => {
  await settled()
  const window = page.viewportSize()!
  const box = (await popover().boundingBox())!
  const button = (await trigger().boundingBox())!
  const inside =
    box.x >= 0 && box.y >= 0 && box.x + box.width <= window.width && box.y + box.height <= window.height
  const beside = box.y + box.height <= button.y || box.y >= button.y + button.height
  expect({ what, inside, beside }).toEqual({ what, inside: true, beside: true })
}

test('the popover keeps inside the window and beside its trigger', async () => {
  const corners = [
    'left: 0; top: 0',
    'right: 0; top: 0',
    'left: 0; top: 730px',
    'right: 0; top: 730px',
    'left: 500px; top: 360px',
  ]
  for (const menuDirection of ['up', 'down'])
    for (const corner of corners) {
      await page.evaluate(
        ([place, direction]) => {
          pickerPage.setPosition(place!)
          pickerPage.setOwner('menuDirection', direction)
        },
        [corner, menuDirection],
      )
      await trigger().click()
      await expectInPlace(`${corner} ${menuDirection}`)
      await page.keyboard.press('Escape')
    }

  await page.evaluate(() => pickerPage.setPosition('left: 500px; top: 900px'))
  await page.mouse.move(100, 100)
  await page.mouse.wheel(0, 400)
  await settled()
  await trigger().click()
  for (const [x, y] of [
    [60, 60],
    [60, 600],
  ]) {
    await page.mouse.move(x!, y!)
    await page.mouse.wheel(0, 150)
    await page.waitForTimeout(200)
    await expectInPlace('scrolled')
  }
  await page.setViewportSize({ width: 700, height: 420 })
  await expectInPlace('a smaller window')
})
