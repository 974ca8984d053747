// Runs the model gateway, which the agent CLI, the page and the image tool server use.
import { setTimeout as pause } from 'node:timers/promises'
import { crc32, deflateSync } from 'node:zlib'
import { z } from 'zod'
import type { ModelRequest } from './agent-cli.ts'
import { balanceCents, type createBilling } from './billing.ts'
import { type Call, HttpError, Reply, type Routes } from './call.ts'
import { finalAnswer, planAnswer } from './fake-model.ts'

const item = z.looseObject({ type: z.string().default('message') })
const responses = z.looseObject({ model: z.string(), input: z.array(item) })
const completions = z.object({
  model: z.string(),
  messages: z.array(z.object({ role: z.string(), content: z.string() })),
})
const images = z.object({ model: z.string(), prompt: z.string() })

const failures: Record<number, string> = {
  401: 'Your session has ended. Sign in again.',
  402: 'Your balance has been used up. Recharge it to go on.',
  500: 'The test model was told to fail.',
}

const fail = (status: number) =>
  new HttpError(
    status,
    failures[status] ?? failures[500]!,
    status === 402 ? 'insufficient_balance' : undefined,
  )

/** Returns the approximate number of tokens of a request or response. Images are not counted. */
const tokens = (body: unknown) =>
  Math.ceil(
    JSON.stringify(body, (_key, value) =>
      typeof value === 'string' && value.startsWith('data:') ? '' : value,
    ).length / 4,
  )

export function gatewayRoutes({ charge }: Pick<ReturnType<typeof createBilling>, 'charge'>): Routes {
  const needBalance = ({ user }: Call) => {
    if (balanceCents(user) === 0) throw fail(402)
  }
  return {
    'POST /model/openai/v1/responses': async (call) => {
      const request = call.read(responses)
      needBalance(call)
      const plan = planAnswer(request as ModelRequest)
      if (plan.fail) {
        await pause(plan.fail.afterMs)
        throw fail(plan.fail.status)
      }
      const input = tokens(request)
      charge(call.user.id, request.model, input, plan.outputTokens)
      return new Reply((signal) => plan.events(input, signal), { 'content-type': 'text/event-stream' })
    },
    'POST /model/openai/v1/chat/completions': (call) => {
      const { model, messages } = call.read(completions)
      needBalance(call)
      const content = finalAnswer(messages.map((message) => message.content).join('\n\n'))
      const [input, output] = [tokens(messages), tokens(content)]
      charge(call.user.id, model, input, output)
      return {
        choices: [{ index: 0, message: { role: 'assistant', content }, finish_reason: 'stop' }],
        usage: { prompt_tokens: input, completion_tokens: output, total_tokens: input + output },
      }
    },
    'POST /model/openai/v1/images/generations': (call) => {
      const { model, prompt } = call.read(images)
      needBalance(call)
      charge(call.user.id, model, tokens(prompt), 1000, true)
      return { data: [{ b64_json: image(prompt).toString('base64') }] }
    },
  }
}

/** Returns a PNG image with a gradient. Its colour depends on the prompt. */
function image(prompt: string): Buffer {
  const size = 256
  const hue = crc32(prompt)
  const rows = Buffer.alloc(size * (size * 3 + 1))
  for (let y = 0; y < size; y++)
    for (let x = 0; x < size; x++)
      for (let part = 0; part < 3; part++)
        rows[y * (size * 3 + 1) + 1 + x * 3 + part] = (((hue >> (part * 8)) & 255) + x + y) >> 1
  const header = Buffer.alloc(13)
  header.writeUInt32BE(size, 0)
  header.writeUInt32BE(size, 4)
  header.set([8, 2, 0, 0, 0], 8)
  const chunk = (type: string, data: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), data])
    const frame = Buffer.alloc(8)
    frame.writeUInt32BE(data.length, 0)
    frame.writeUInt32BE(crc32(body), 4)
    return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)])
  }
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
  return Buffer.concat([
    signature,
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ])
}
