// A packaged application that installs updates from its feed: with real archives and a real restart.
import { type ChildProcess, spawn } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import type { UpdateState } from '@quillmere/domain/shell-records'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import { feedEntryName } from '../app/desktop/src/main/shell/updates/feed.ts'
import { build } from '../tools/build.ts'
import { writeFeed } from '../tools/package/feed.ts'
import { packageApplication } from '../tools/package.ts'
import { pageOfVersion } from './testing/page-of-version.ts'

declare const quillmere: DesktopBridge
declare const report: (state: UpdateState) => void

const base = mkdtempSync(join(tmpdir(), 'quillmere-update-'))
const quillmereHome = join(base, '.quillmere_stage')
const feed = join(quillmereHome, 'local-cloud', 'binaries')
const made = join(base, 'made')
let installed: string
/** Offers a release in which one file has been replaced by the given content. */
let offerBroken: (file: string, content: string) => Promise<void>
const applications: ChildProcess[] = []
/** What the application has written to its error output, which users see in a terminal. */
let complaints = ''

beforeAll(async () => {
  await build()
  const codex = join(base, 'codex-stand-in')
  writeFileSync(codex, 'small')
  const feedKey = generateKeyPairSync('ed25519').privateKey
  // If this Node has no licence file, packaging would download one.
  vi.stubGlobal('fetch', async () => new Response('The licence'))
  const make = (folder: string, version: string, key = feedKey) =>
    packageApplication({ folder, version, codex, feedKey: key })
  const programs = join(base, 'programs')
  mkdirSync(programs)
  writeFileSync(join(programs, 'claude'), '#!/bin/sh\nexec sleep 100\n', { mode: 0o755 })
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`)
  installed = await make(join(base, 'installed'), '0.1.0')
  await make(made, '0.2.0-beta.1')
  mkdirSync(feed, { recursive: true })
  offerBroken = async (file, content) => {
    const folder = await make(feed, '0.3.0-beta.1')
    const path = join(folder, 'versions', '0.3.0-beta.1', file)
    rmSync(path)
    writeFileSync(path, content, { mode: 0o755 })
    await writeFeed(folder, '0.3.0-beta.1', feedKey)
  }
})
afterAll(async () => {
  for (const application of applications.filter(({ exitCode }) => exitCode === null)) {
    application.kill()
    await once(application, 'exit')
  }
  rmSync(base, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

function start(environment = ''): void {
  const env = { QUILLMERE_USER_HOME: base, QUILLMERE_HEADLESS: '1', QUILLMERE_DEBUG_PORT: '0' }
  const application = spawn(join(installed, 'quillmere'), {
    env: { ...process.env, ...env, QUILLMERE_API_ENV: environment },
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  application.stderr.on('data', (text) => {
    complaints += text
  })
  applications.push(application)
}

test('an application refuses wrong updates, installs the right one and comes back as the new version', async () => {
  // Simulate a folder that a killed download has left.
  mkdirSync(join(installed, 'versions', 'incoming-4194305-x'))
  // Simulate a file that a file manager has created.
  writeFileSync(join(installed, 'versions', '.DS_Store'), '')
  start()
  const page = await pageOfVersion(quillmereHome, '0.1.0')
  const check = () => page.evaluate(() => quillmere.updates.check())
  const update = () => page.evaluate(() => quillmere.updates.downloadAndInstall())

  expect(await check()).toMatchObject({ status: 'error', error: /404/ })

  const entry = readFileSync(join(made, feedEntryName()), 'utf8')
  const offer = (text: string) => writeFileSync(join(feed, feedEntryName()), text)
  offer(entry.replace('0.2.0', '0.3.0'))
  expect(await check()).toMatchObject({
    status: 'error',
    error: 'The update feed has no valid signature.',
  })

  offer(entry)
  expect(await check()).toMatchObject({
    status: 'available',
    currentVersion: '0.1.0',
    availableVersion: '0.2.0-beta.1',
  })
  const { file } = JSON.parse(JSON.parse(entry).release)
  writeFileSync(join(feed, file), 'something else')
  expect(await update()).toMatchObject({ status: 'error', error: /checksum/ })
  expect(readdirSync(join(installed, 'versions')).sort()).toEqual(['.DS_Store', '0.1.0'])

  start('production')
  const production = await pageOfVersion(join(base, '.quillmere'), '0.1.0')

  renameSync(join(made, file), join(feed, file))
  const states: UpdateState[] = []
  await page.exposeFunction('report', (state: UpdateState) => states.push(state))
  await page.evaluate(() => quillmere.updates.onState((state) => report(state)))
  // While an agent is running, the update must not restart the application.
  await page.evaluate((worktreePath) => {
    const choice = { model: 'claude-opus-4-8-claude-code', thinkingLevel: 'xhigh' }
    const task = { id: 'task', title: 'Task', workingBranch: 'task', prompt: 'Work', worktreePath }
    void quillmere.agent.startCodexPhase0({ ...task, ...choice, userId: 'ada', authToken: 'token' })
  }, base)
  expect(await update()).toMatchObject({ status: 'downloaded' })
  expect(await page.evaluate(() => quillmere.version)).toBe('0.1.0')
  expect(await update()).toMatchObject({ status: 'installing' })
  const next = await pageOfVersion(quillmereHome, '0.2.0-beta.1')
  expect(readdirSync(join(installed, 'versions')).sort()).toEqual(['.DS_Store', '0.1.0', '0.2.0-beta.1'])
  expect(await next.evaluate(() => quillmere.updates.check())).toMatchObject({ status: 'not-available' })
  const progress = states
    .filter(({ status }) => status === 'downloading')
    .map((state) => state.progressPercent)
  expect(progress.slice(0, 2)).toEqual([0, 1])
  expect(progress.at(-1)).toBe(100)

  // If the Node program of a new version does not run on this machine, the version must not be installed.
  const updateNext = () => next.evaluate(() => quillmere.updates.downloadAndInstall())
  await offerBroken(basename(process.execPath), '#!/bin/sh\nexit 1\n')
  expect(await updateNext()).toMatchObject({ status: 'error', error: /does not run on this machine/ })
  // If a new version exits before its window is open, the previous version must start again.
  await offerBroken(join('main', 'start.js'), 'process.exit(3)\n')
  expect(await updateNext()).toMatchObject({ status: 'installing' })
  await next.waitForEvent('close')
  await pageOfVersion(quillmereHome, '0.2.0-beta.1')
  expect(complaints).toBe(
    'Quillmere 0.3.0-beta.1 could not be started. This is version 0.2.0-beta.1 again.\n',
  )

  // The application of the other environment must keep its version, even after a restart.
  await production.reload()
  expect(await production.evaluate(() => quillmere.version)).toBe('0.1.0')
  const [, other] = applications
  other!.kill()
  await once(other!, 'exit')
  start('production')
  await pageOfVersion(join(base, '.quillmere'), '0.1.0')

  // Simulate that the running version crashes after an update was installed, but before the new version has started.
  // The update has not failed then and must stay.
  const name = (which: string, version: string) =>
    writeFileSync(join(installed, `${which}-production`), `${version}\n`)
  name('previous', '0.1.0')
  name('current', '0.2.0-beta.1')
  rmSync(join(installed, 'versions', '0.2.0-beta.1', 'has-opened'))
  const marks = readdirSync(join(installed, 'versions', '0.1.0')).filter((file) =>
    file.startsWith('used-by-'),
  )
  const users = marks.map((mark) => Number(mark.slice('used-by-'.length)))
  const starters = applications.map(({ pid }) => pid)
  const exited = once(applications.at(-1)!, 'exit')
  process.kill(users.find((pid) => !starters.includes(pid))!, 'SIGSEGV')
  expect(await exited).toEqual([1, null])
  expect(readFileSync(join(installed, 'current-production'), 'utf8')).toBe('0.2.0-beta.1\n')
})
