import { PassThrough } from 'node:stream'
import { setImmediate as turn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { JsonRpcConnection, type JsonRpcMessage } from './rpc.ts'

function connect() {
  const input = new PassThrough().setEncoding('utf8')
  const output = new PassThrough().setEncoding('utf8')
  const heard: unknown[] = []
  const rpc = new JsonRpcConnection(input, output, {
    log: () => {},
    onAnswer: () => {},
    onMessage: (message) => heard.push(message),
    onUnreadable: (line) => heard.push(line),
    onLateAnswer: (id) => heard.push(`late ${id}`),
  })
  const sent = (): JsonRpcMessage[] =>
    (input.read() as string)
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line))
  return { rpc, output, heard, sent }
}

test('answers find their requests, in any order', async () => {
  const { rpc, output, heard, sent } = connect()
  const first = rpc.request('first', { text: 'half an emoji \ud83d' })
  const second = rpc.request('second')
  expect(sent()).toEqual([
    { method: 'first', id: 1, params: { text: 'half an emoji \ufffd' } },
    { method: 'second', id: 2 },
  ])
  output.write('{"id":2,"error":{"message":"no"}}\n{"id":1,"res')
  output.write('ult":"yes"}\n{"id":1,"result":0}\n')
  await expect(second).rejects.toThrow('no')
  expect((await first).result).toBe('yes')
  expect(heard).toEqual(['late 1'])
})

test('messages of the other side keep their ids and separators', async () => {
  const { rpc, output, heard, sent } = connect()
  const message = { id: 0, method: 'ask', params: { text: 'a\u2028b' } }
  output.write(`${JSON.stringify(message)}\r\n\nnot JSON\n{"method":"tell"}\n{"id":"one"}\n`)
  await turn()
  expect(heard).toEqual([message, 'not JSON', { method: 'tell' }, { id: 'one' }])
  rpc.respond(0, null)
  rpc.reject('one', 'no')
  expect(sent()).toEqual([
    { id: 0, result: null },
    { id: 'one', error: { code: -32601, message: 'no' } },
  ])
})

test('an open request fails by time, by a broken pipe and by the end', async () => {
  const { rpc } = connect()
  await expect(rpc.request('slow', {}, { timeoutMs: 5 })).rejects.toThrow(
    'Codex slow request timed out after 5ms',
  )
  const open = rpc.request('open')
  rpc.failPending(new Error('gone'))
  await expect(open).rejects.toThrow('gone')
  expect(rpc.pendingCount).toBe(0)
})
