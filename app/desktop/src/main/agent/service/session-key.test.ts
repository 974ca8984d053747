import { expect, test } from 'vitest'
import type { SessionRuntime } from '../types.ts'
import { servesSame, sessionKey, tokenSignature } from './session-key.ts'

const runtime = { provider: 'quillmere', selectionFingerprint: 'f', model: 'm' } as SessionRuntime
const place = { userId: 'u', taskId: 't', cwd: '/tree', runtime }
const ssh = (target: string) => ({ kind: 'ssh' as const, target, proxyPath: '/proxy' })

test('a conversation is found again by its task, place and model, not by its credential', () => {
  const key = sessionKey(place)
  expect(sessionKey({ ...place, worktreePath: '/tree', location: { kind: 'local' } })).toBe(key)
  expect(sessionKey({ ...place, runtime: { ...runtime, authTokenSignature: 'new' } })).toBe(key)
  const others = [
    { taskId: 'other' },
    { cwd: '/other' },
    { location: ssh('a') },
    { location: ssh('b') },
    { runtime: { ...runtime, selectionFingerprint: 'g' } },
    { runtime: { ...runtime, provider: 'custom' as const, customConfigId: 'c' } },
  ]
  expect(new Set(others.map((other) => sessionKey({ ...place, ...other })).concat(key)).size).toBe(7)
})

test('a session serves only requests with its own settings', () => {
  expect(servesSame(place, { ...place, worktreePath: '/tree' })).toBe(true)
  const renewed = { authTokenSignature: tokenSignature('new token') }
  for (const change of [
    renewed,
    { customBaseUrl: 'b' },
    { localCodexHome: 'h' },
    { quillmereTodoEnabled: true },
  ])
    expect(servesSame(place, { ...place, runtime: { ...runtime, ...change } })).toBe(false)
  expect(tokenSignature('new token')).toMatch(/^[0-9a-f]{16}$/)
})
