import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { forgetModules } from '../lib/testing/forget-modules.ts'
import { installMemoryBridge } from '../lib/testing/memory-bridge.ts'
import { hurry } from '../lib/testing/signed-in.ts'

let client: typeof import('./client.ts')
const fetched = vi.fn<(url: string, init: RequestInit) => Promise<Response>>()

beforeEach(async () => {
  hurry()
  forgetModules()
  fetched.mockReset().mockImplementation(async () => new Response('{}'))
  vi.stubGlobal('fetch', fetched)
  client = await import('./client.ts')
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('while the configuration is out of reach nothing is sent, and the next attempt works', async () => {
  const { bridge } = installMemoryBridge({ apiUrl: 'https://api.example.com/v1/' })
  const configured = bridge.config.getApiConfig
  bridge.config.getApiConfig = vi.fn().mockRejectedValueOnce(new Error('gone')).mockImplementation(configured)
  await expect(client.apiJson('/me')).rejects.toThrow('gone')
  expect(fetched).not.toHaveBeenCalled()
  await Promise.all([client.apiJson('/me'), client.apiJson('me')])
  expect(fetched.mock.calls.map(([url]) => url)).toEqual(Array(2).fill('https://api.example.com/v1/me'))
  expect(bridge.config.getApiConfig).toHaveBeenCalledTimes(2)
})

test('headers are added where the caller has none, and no secret reaches the log', async () => {
  const { log } = installMemoryBridge()
  const sent = () => Object.fromEntries(fetched.mock.lastCall![1].headers as Headers)
  await client.apiJson('/me', { headers: { authorization: 'Bearer secret-token' } })
  expect(sent()).toEqual({
    accept: 'application/json',
    authorization: 'Bearer secret-token',
    'x-quillmere-client-version': '0.1.75',
  })
  await client.apiJson('/x', { method: 'POST', body: '{"password":"p"}', headers: { accept: 'text/plain' } })
  expect(sent()).toMatchObject({ accept: 'text/plain', 'content-type': 'application/json' })
  expect(log.map(({ event }) => event)).toEqual([
    'api_request_started',
    'api_response_received',
    'api_request_started',
    'api_response_received',
  ])
  expect(log[2]!.details).toMatchObject({ method: 'POST', hasBody: true, bodyLength: 16 })
  expect(JSON.stringify(log)).not.toMatch(/secret-token|password/)
})

test('what a timer asks again is written down when its answer changes', async () => {
  const { log } = installMemoryBridge()
  const sync = () => client.apiFetch('/remote-commands/sync', { method: 'POST', body: '{}' })
  for (let times = 0; times < 5; times++) await Promise.all([sync(), client.apiFetch('/projects')])
  expect(log).toHaveLength(4)
  fetched.mockResolvedValueOnce(new Response('', { status: 500 }))
  for (let times = 0; times < 5; times++) await sync()
  expect(log.slice(4).map(({ details }) => (details as { status?: number }).status)).toEqual([
    500,
    undefined,
    200,
  ])
})

const strange: Record<string, () => Promise<Response>> = {
  'no network': () => Promise.reject(new TypeError('Failed to fetch')),
  'a cut in the middle': async () =>
    new Response(new ReadableStream({ start: (body) => body.error(new TypeError('terminated')) })),
  'the page of a hotel': async () => new Response('<!doctype html><title>Guests</title>'),
  'an empty body': async () => new Response(''),
  'silence before the answer': () => new Promise(() => {}),
  'silence in the middle': async () => new Response(new ReadableStream()),
  ...Object.fromEntries(
    [401, 403, 404, 413, 502].map((status) => [
      `the ${status} page of a gateway`,
      async () => new Response('<html>', { status, statusText: 'Somebody' }),
    ]),
  ),
  'a service that is being renewed': async () =>
    new Response('{"error":{"message":"Back at five."}}', { status: 503 }),
  'a gateway that speaks JSON': async () => new Response('{"message":"no Route matched"}', { status: 404 }),
}

test('the service refuses in its own words, or without any', async () => {
  installMemoryBridge()
  const refuse = async (status: number, body = '{"error":{"message":"No."}}') => {
    fetched.mockResolvedValueOnce(new Response(body, { status, statusText: 'Refused' }))
    return client.apiJson('/me', { headers: { authorization: 'Bearer a' } }).catch((error) => error)
  }
  expect(await refuse(401)).toMatchObject({
    name: 'ApiRequestError',
    message: 'No.',
    status: 401,
    path: '/me',
  })
  expect(client.isAuthApiError(await refuse(403))).toBe(true)
  expect(client.refusedSessions()).toBe(2)
  expect(client.isNotFoundError(await refuse(404))).toBe(true)
  expect(client.isNotFoundError(await refuse(404, '{"error":{"code":"not_found"}}'))).toBe(true)
  for (const body of ['', 'Unauthorized', '{"message":"Unauthorized"}', '{"error":{"code":"unauthorized"}}'])
    expect(await refuse(401, body)).toMatchObject({ message: 'Quillmere API request failed: 401 Refused' })
  expect(client.refusedSessions()).toBe(6)
  expect(client.cloudReturns()).toBe(0)
})

test.each(Object.keys(strange))('%s is no answer of the cloud, whose return is noticed', async (kind) => {
  installMemoryBridge()
  const limit = new AbortController()
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(limit.signal)
  fetched.mockImplementation(async (_, { signal }) => {
    const ended = new Promise<never>((_, end) => {
      signal!.addEventListener('abort', () => end(signal!.reason))
    })
    const answer = await Promise.race([strange[kind]!(), ended])
    if (kind === 'silence in the middle') answer.text = () => ended
    return answer
  })
  if (kind.startsWith('silence')) setTimeout(() => limit.abort(), 5)
  const error = await client.apiJson<Error>('/me').catch((error) => error)
  expect(error).toBeInstanceOf(client.CloudUnreachableError)
  expect(client.isUnreachableNotice(error!.message)).toBe(true)
  expect([client.isAuthApiError(error), client.isNotFoundError(error), client.refusedSessions()]).toEqual([
    false,
    false,
    0,
  ])
  fetched.mockImplementation(async () => new Response('{}'))
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  await Promise.all([client.apiJson('/me'), client.apiJson('/me')])
  expect(client.cloudReturns()).toBe(1)
})

test('whoever has too much to do is asked once more, but for a change', async () => {
  installMemoryBridge()
  for (const status of [429, 503]) {
    fetched.mockResolvedValueOnce(new Response('{}', { status }))
    expect(await client.apiJson('/projects')).toEqual({})
    fetched.mockResolvedValueOnce(new Response('{}', { status }))
    await expect(client.apiJson('/projects', { method: 'POST' })).rejects.toThrow(String(status))
  }
})

test('what changes something goes through the main process, unless only the browser gets through', async () => {
  const { bridge } = installMemoryBridge()
  const send = vi.fn<typeof bridge.cloud.send>()
  Object.assign(bridge, { cloud: { send } })
  const post = () => client.apiJson('/projects', { method: 'POST', body: '{"name":"Mere"}' })
  send.mockResolvedValueOnce({ outcome: 'answered', status: 200, statusText: 'OK', body: '{"id":1}' })
  expect(await post()).toEqual({ id: 1 })
  send.mockResolvedValueOnce({ outcome: 'answered', status: 204, statusText: 'No Content', body: '' })
  expect(await post()).toBeUndefined()
  send.mockResolvedValueOnce({ outcome: 'lost', error: 'socket hang up' })
  await expect(post()).rejects.toThrow(client.CloudUnreachableError)
  expect(fetched).not.toHaveBeenCalled()
  expect(send.mock.lastCall![0]).toMatchObject({
    path: '/projects',
    headers: { 'content-type': 'application/json', 'x-quillmere-client-version': '0.1.75' },
    body: '{"name":"Mere"}',
  })
  // Each call is tried in the main process first, because the browser may send a call twice.
  send.mockResolvedValueOnce({ outcome: 'not-sent' })
  expect(await post()).toEqual({})
  expect(fetched).toHaveBeenCalledTimes(1)
  send.mockResolvedValueOnce({ outcome: 'answered', status: 200, statusText: 'OK', body: '{"id":2}' })
  expect(await post()).toEqual({ id: 2 })
})
