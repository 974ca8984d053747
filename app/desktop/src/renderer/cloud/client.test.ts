import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { forgetModules } from '../lib/testing/forget-modules.ts'
import { installMemoryBridge } from '../lib/testing/memory-bridge.ts'

let client: typeof import('./client.ts')
const fetched = vi.fn<(url: string, init: RequestInit) => Promise<Response>>()

beforeEach(async () => {
  forgetModules()
  fetched.mockReset().mockImplementation(async () => new Response('{}'))
  vi.stubGlobal('fetch', fetched)
  client = await import('./client.ts')
})
afterEach(() => vi.unstubAllGlobals())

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

test('a refusal carries the words of the service, else its status', async () => {
  installMemoryBridge()
  const refusals = [
    ['{"error":{"message":"Wrong password."}}', 'Wrong password.'],
    ['{"error":{"message":""}}', 'Quillmere API request failed: 401 Unauthorized'],
    ['<html>', 'Quillmere API request failed: 401 Unauthorized'],
  ] as const
  for (const [body, message] of refusals) {
    fetched.mockResolvedValueOnce(new Response(body, { status: 401, statusText: 'Unauthorized' }))
    const error = await client.apiJson('/me').catch((error) => error)
    expect(error).toMatchObject({ name: 'ApiRequestError', message, status: 401, path: '/me' })
    expect(client.isAuthApiError(error)).toBe(true)
  }
})

test('a network without the cloud is told as such, also where it breaks off in the middle of an answer', async () => {
  installMemoryBridge()
  const cut = new ReadableStream({ start: (body) => body.error(new TypeError('terminated')) })
  fetched.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  fetched.mockResolvedValueOnce(new Response(cut))
  for (let count = 0; count < 2; count++) {
    const error: Error = await client.apiJson<never>('/me').catch((error) => error)
    expect(client.saysUnreachable(error.message)).toBe(true)
    expect([client.isAuthApiError(error), client.takeMissedRequests()]).toEqual([false, true])
  }
})
