// The conversations of a signed-in user: tasks and quick messages. Writes prompts in them, and reads their messages
// from the screen, the disk and the cloud.
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { QuickMessageConversation } from '@quillmere/domain/cloud-records'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import type { DesktopBridge } from '../../app/desktop/src/bridge/contract.ts'
import type { startCloud } from '../../services/cloud/src/server.ts'
import { caller, taskList } from '../../services/cloud/src/testing/people.ts'
import type { Driven } from '../../tools/drive.ts'
import { type Message, type Prompt, promptNumber } from './conversation-faults.ts'
import { readyBinding } from './ready-binding.ts'

declare const quillmere: DesktopBridge

export type Application = Driven & { cloud: Awaited<ReturnType<typeof startCloud>> }

export interface Place {
  /** The task of the conversation. Absent for a quick message. */
  task?: { id: string; path: string }
  /** The task's title. For a quick message, the beginning of its first prompt. */
  name: string
  prompts: Prompt[]
}

/** Signs in a user with two tasks whose worktrees are ready. */
export async function openPlaces(app: Application) {
  const account = { email: 'ann@example.com', password: 'password-1', displayName: 'Ann' }
  const ann = app.cloud.account(account)
  const person = caller(app.cloud.url, ann.session.token)
  const path = await taskList(person)
  const places: Place[] = []
  for (const title of ['first', 'second']) {
    const fields = { title, type: 'dev', sourceBranch: 'main', workingBranch: 'main' }
    const { id } = (await person(`POST ${path}`, fields)).body.task as { id: string }
    places.push({ name: title, task: { id, path: `${path}/${id}` }, prompts: [] })
  }
  async function setUp({ page, home }: Driven): Promise<void> {
    const [, , projectId = '', , workflowId = ''] = path.split('/')
    const bindings: Record<string, TaskWorkspaceBinding> = {}
    for (const { task, name } of places)
      if (task)
        bindings[task.id] = readyBinding(
          { taskId: task.id, projectId, workflowId },
          makeWorktree(join(home, name)),
        )
    await page.evaluate(([key, bindings]) => quillmere.cache.writeJson(key, JSON.parse(bindings)), [
      `users/${ann.user.id}/task-workspace-bindings.json`,
      JSON.stringify(bindings),
    ] as const)
  }
  /** Signs in with a new session, because signing out has ended the previous one. */
  async function signIn({ page } = app as Driven): Promise<void> {
    const session = JSON.stringify(app.cloud.account(account))
    await page.evaluate((session) => quillmere.session.save(JSON.parse(session), null), session)
    await page.reload()
  }
  await setUp(app)
  await signIn()

  const { button, show, showQuickMessages, messagesOnDisk } = machineOf(app, ann.user.id)
  const waiting = async () =>
    (await app.page.locator('.queued-requests .cut').allInnerTexts()).map(promptNumber)

  /** Returns the API path of a conversation. Returns `undefined` if the cloud does not have the quick message yet. */
  async function pathOf({ task, name }: Place): Promise<string | undefined> {
    if (task) return task.path
    const { body } = await person('GET /quick-message/conversations')
    const chats: QuickMessageConversation[] = body.items ?? []
    const chat = chats.find(({ title }) => title.startsWith(name))
    return chat && `/quick-message/conversations/${chat.id}`
  }

  async function messagesInCloud(place: Place): Promise<Message[]> {
    const path = await pathOf(place)
    const messages: Message[] = []
    for (let cursor = ''; ; ) {
      const { body } = await person(`GET ${path}/messages?limit=50&cursor=${cursor}`)
      messages.unshift(...(body.items ?? []))
      if (!body.nextCursor) return messages
      cursor = body.nextCursor
    }
  }

  /** Returns all messages of the open conversation. Scrolls through them, because only messages near the visible area
   * are rendered. */
  async function messagesOnScreen(): Promise<string[]> {
    await app.page.locator('.message-scroller').evaluate(async (view) => {
      const scroll = async (top: number) => {
        view.scrollTo(0, top)
        await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
      }
      await scroll(view.scrollHeight)
      for (let step = 0; view.scrollTop > 0 && step < 500; step++)
        await scroll(view.scrollTop - view.clientHeight / 2)
    })
    return app.page.locator('.message-card > .markdown-message').allInnerTexts()
  }

  return {
    /** The conversations: first the tasks, then the quick messages that were started. */
    places,
    show,
    waiting,
    isBusy: () => button('Stop').isVisible(),
    async startChat(name: string): Promise<Place> {
      await showQuickMessages(true)
      await button('New chat').first().click()
      const place = { name, prompts: [] }
      places.push(place)
      return place
    },
    async send(text: string): Promise<void> {
      const composer = app.page.locator('.task-composer textarea')
      await composer.fill(text)
      await composer.press('Enter')
    },
    /** Clicks Stop. Ignores a missing button, because the turn may have just ended. */
    stop: () =>
      button('Stop')
        .click({ timeout: 500 })
        .catch(() => {}),
    async leaveAndComeBack(): Promise<void> {
      await button('Account menu').click()
      await app.page.getByRole('menuitem', { name: 'Sign out' }).click()
      // If agents are running, the application asks for confirmation.
      const confirm = app.page.getByRole('alertdialog').getByRole('button', { name: 'Sign out' })
      await confirm.or(button('Sign in')).waitFor()
      if (await confirm.isVisible()) await confirm.click()
      await button('Sign in').waitFor()
      await signIn()
    },
    /** Stores messages as if the same user had written them on another machine. Simulated faults of the cloud may
     * affect these requests, too. */
    async writeElsewhere(place: Place, texts: string[]): Promise<void> {
      const messages = texts.map((body, index) => ({
        id: `elsewhere-${body}`,
        role: 'user',
        author: 'Ann',
        body,
        createdAt: '',
        // The page sorts messages by this time alone.
        createdAtIso: new Date(Date.now() + index).toISOString(),
      }))
      try {
        const path = await pathOf(place)
        if (path) await person(`POST ${path}/messages`, { messages })
      } catch {}
    },
    /** Prepares a second application as another machine of the same user. Nobody types there, but it also takes remote
     * commands from the cloud. */
    async openSecond(other: Driven) {
      await setUp(other)
      await signIn(other)
      const { show, messagesOnDisk } = machineOf(other, ann.user.id)
      return {
        show,
        async look(place: Place) {
          await show(place)
          await pause(1000)
          return { onDisk: messagesOnDisk(place), inCloud: await messagesInCloud(place) }
        },
      }
    },
    async look(place: Place) {
      await show(place)
      // Wait, because messages from other machines are loaded only after a moment.
      await pause(1000)
      return {
        ...place,
        onDisk: messagesOnDisk(place),
        inCloud: await messagesInCloud(place),
        onScreen: await messagesOnScreen(),
        waiting: await waiting(),
        isBusy: await button('Stop').isVisible(),
      }
    },
  }
}

function machineOf(app: Driven, userId: string) {
  const button = (name: string) => app.page.getByRole('button', { name, exact: true })
  const read = <Value>(...path: string[]): Value =>
    JSON.parse(readFileSync(join(app.quillmereHome, 'cache', 'users', userId, ...path), 'utf8'))

  async function showQuickMessages(wanted: boolean): Promise<void> {
    const isShown = await app.page.locator('.quick-message-composer').isVisible()
    if (isShown !== wanted) await button('Quick Messages').click()
  }
  return {
    button,
    showQuickMessages,
    async show({ task, name }: Place): Promise<void> {
      await showQuickMessages(!task)
      await app.page.locator(task ? '.task-card' : '.chat-row-main', { hasText: name }).click()
    },
    messagesOnDisk({ task, name }: Place): Message[] {
      if (task) return read('task-agent-messages', `${task.id}.json`)
      const chats = read<QuickMessageConversation[]>('quick-message-conversations.json')
      const chat = chats.find(({ title }) => title.startsWith(name))
      return read('quick-message-messages', `${chat?.id}.json`)
    },
  }
}

function makeWorktree(folder: string): string {
  mkdirSync(folder)
  const git = (...args: string[]) => execFileSync('git', ['-C', folder, ...args])
  git('init', '-q', '-b', 'main')
  git('-c', 'user.name=a', '-c', 'user.email=a@b', 'commit', '-q', '--allow-empty', '-m', 'First')
  return folder
}
