import { expect, test } from 'vitest'
import { resolveMcpServerElicitation } from './elicitation.ts'
import { describeFailure, readRefusal, summarizeRecoverableCodexError } from './errors.ts'
import { classifyCodexStderr } from './stderr.ts'

const form = {
  properties: {
    empty: { type: 'string', default: null },
    choice: { type: 'string', enum: ['a', 'b'] },
    text: { type: 'string', enum: [] },
    yes: { type: 'boolean' },
    count: { type: 'integer' },
    list: { type: 'array' },
  },
}
test.each([
  ['quillmere-todo', 'form', 'accept', { empty: null, choice: 'a', text: '', yes: true, count: 0 }],
  ['quillmere-image', 'url', 'cancel', null],
  ['another', 'form', 'decline', null],
])('%s asks for a %s: %s', (serverName, mode, action, content) => {
  const answer = resolveMcpServerElicitation({ serverName, mode, requestedSchema: form })
  expect(answer).toEqual({ action, content, _meta: null })
})

test.each([
  ['ERROR rmcp::transport::worker: quit, Auth(AuthorizationRequired), more', 'suppress', undefined],
  ['codex_models_manager::manager: failed to renew cache TTL: x', 'suppress', undefined],
  [
    'codex_core::tools::router: error=timeout_ms must be at least 10000',
    'info',
    'Codex tool call needs retry: timeout_ms must be at least 10000',
  ],
  ['codex_core::tools::router: error=no', 'error', 'stderr: codex_core::tools::router: error=no'],
])('%s', (text, kind, message) => {
  expect(classifyCodexStderr(text)).toMatchObject({ kind, ...(message && { message }) })
})

test('a failure is told in its own words', () => {
  const refusal = JSON.stringify({ error: { message: 'Unknown model.' } })
  expect(describeFailure({ error: { message: 'No balance.' }, willRetry: false })).toBe('No balance.')
  expect(describeFailure({ turn: { error: { message: refusal } } })).toBe('Unknown model.')
  const refused = (body: string) => ({
    error: {
      message: `unexpected status 402 Payment Required: ${body}, url: http://a.example/v1/responses, id: 7`,
    },
  })
  expect(describeFailure(refused('Your balance: none.'))).toBe('Your balance: none.')
  expect(describeFailure(refused(refusal))).toBe('Unknown model.')
  expect(describeFailure(refused(''))).toBe('Payment Required')
  expect([refused(''), { error: { message: refusal } }].map(readRefusal)).toEqual([{ status: 402 }, {}])
  expect(describeFailure({ code: 1 })).toBe('{"code":1}')
  expect(describeFailure(undefined)).toBe('Codex turn failed')
  expect(summarizeRecoverableCodexError({ error: { message: 'Again', additionalDetails: 'cut' } })).toBe(
    'Again: cut',
  )
})
