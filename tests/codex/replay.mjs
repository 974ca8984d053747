// Replays a recording of the Codex app-server on standard input and output: node replay.mjs RECORDING [LOST METHOD]
// Writes the agent's messages in order. At a message of the client it waits until one with the same method arrives.
// Two requests are answered like the real app-server does, even if the recording lacks them: reading the state of a
// thread, and ending its background commands.
import { readFileSync } from 'node:fs'
import { createInterface } from 'node:readline'

const steps = readFileSync(process.argv[2], 'utf8')
  .trim()
  .split('\n')
  .map((line) => JSON.parse(line))
const send = (message) => process.stdout.write(`${JSON.stringify(message)}\n`)
const fits = (wanted, message) =>
  wanted.method ? message.method === wanted.method : !message.method && message.id === wanted.id

const turns = new Map()
const commands = new Map()
const follow = ({ method, params }) => {
  if (method === 'turn/started' || method === 'turn/completed') turns.set(params.threadId, params.turn)
  if (params?.item?.type !== 'commandExecution') return
  if (method === 'item/started') commands.set(params.item.id, params)
  else commands.delete(params.item.id)
}

const standIns = {
  'thread/read': ({ threadId }) => ({
    thread: { id: threadId, turns: [turns.get(threadId)].filter(Boolean) },
  }),
  'thread/backgroundTerminals/clean': () => {
    for (const params of commands.values())
      send({ method: 'item/completed', params: { ...params, item: { ...params.item, status: 'failed' } } })
    commands.clear()
    return {}
  },
}

const queue = []
const ids = new Map()
let wake = () => {}
let at = 0
createInterface({ input: process.stdin })
  .on('line', (line) => {
    const message = JSON.parse(line)
    const { method, id, params } = message
    const recorded = steps.slice(at).some((step) => step.dir === 'out' && fits(step.msg, message))
    if (method && id !== undefined && !recorded) {
      const answer = standIns[method]
      if (answer) send({ id, result: answer(params) })
      else send({ id, error: { code: -32600, message: `not in the recording: ${method}` } })
      return
    }
    queue.push(message)
    wake()
  })
  .on('close', () => process.exit(0))

for (; at < steps.length; at++) {
  const { dir, msg } = steps[at]
  if (dir === 'in') {
    follow(msg)
    if (msg.method && msg.method === process.argv[3]) continue
    send(!msg.method && ids.has(msg.id) ? { ...msg, id: ids.get(msg.id) } : msg)
    continue
  }
  let index = queue.findIndex((message) => fits(msg, message))
  while (index < 0) {
    await new Promise((resolve) => {
      wake = resolve
    })
    index = queue.findIndex((message) => fits(msg, message))
  }
  const [message] = queue.splice(index, 1)
  if (msg.method && msg.id !== undefined) ids.set(msg.id, message.id)
}
