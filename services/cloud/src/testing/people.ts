import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { startCloud } from '../server.ts'

export const pageOrigin = 'https://app.quillmere.localhost'

export function dataFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'cloud-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

/** Starts the service with a clock that the test can move forward. */
export async function openCloud() {
  const clock = { ahead: 0 }
  const folder = dataFolder()
  const cloud = await startCloud({
    dataFolder: folder,
    pageOrigin,
    now: () => Date.now() + clock.ahead,
  })
  onTestFinished(() => cloud.close())
  return Object.assign(cloud, {
    dataFolder: folder,
    wait(ms: number): void {
      clock.ahead += ms
    },
    /** Signs a user in. Returns a function that sends requests as this user. */
    person(name: string) {
      const { session, user } = cloud.account({
        email: `${name}@example.com`,
        password: 'a good one',
        displayName: name,
      })
      return Object.assign(caller(cloud.url, session.token), { user, token: session.token })
    },
  })
}

/** Returns a function that sends requests such as "GET /me" and resolves with the status and the body. */
export const caller = (url: string, token?: string) => async (call: string, body?: unknown) => {
  const [method, path] = call.split(' ') as [string, string]
  const answer = await fetch(url + path, {
    method,
    headers: {
      accept: 'application/json',
      ...(token && { authorization: `Bearer ${token}` }),
      ...(body !== undefined && { 'content-type': 'application/json' }),
    },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  })
  // biome-ignore lint/suspicious/noExplicitAny: what a test reads of an answer is what it checks
  return { status: answer.status, body: (await answer.json()) as any }
}

export type Person = ReturnType<typeof caller>

/** Creates a project with a workflow and resolves with the path of its tasks. */
export async function taskList(person: Person, memberEmails: string[] = []): Promise<string> {
  const { project } = (await person('POST /projects', { name: 'One', repositoryUrl: 'u', memberEmails })).body
  const { workflow } = (await person(`POST /projects/${project.id}/workflows`, { name: 'Main' })).body
  return `/projects/${project.id}/workflows/${workflow.id}/tasks`
}
