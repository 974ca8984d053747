import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startAgent } from './testing/agent.ts'
import { openCloud } from './testing/people.ts'

const M = '/model/openai/v1'

test.each(['gpt-5.6-sol-zevavaduvu', 'glm-5.2-openrouter'])(
  'with %s the real agent does the steps of a prompt, and its use is paid for',
  { timeout: 60_000 },
  async (model) => {
    const cloud = await openCloud()
    const ann = cloud.person('ann')
    const agent = startAgent(cloud.url + M, ann.token, model)
    const turn = await agent.turn(`Rules and so on
User request:
Make two files.
@think 0.3
@run echo one > one.txt
@tool note {"text":"noted"}
@agent @run echo two > two.txt
@slow 0.5`)
    expect(turn).toMatchObject({
      status: 'completed',
      answer: expect.stringMatching(/test model.*\n\nMake two/s),
    })
    for (const type of ['reasoning', 'commandExecution', 'mcpToolCall', 'collabAgentToolCall'])
      expect(turn.items).toContain(type)
    expect(turn.deltas).toBeGreaterThan(5)
    const read = (name: string) => readFileSync(join(agent.cwd, name), 'utf8')
    expect([read('one.txt'), read('two.txt'), read('notes.txt')]).toEqual(['one\n', 'two\n', 'noted'])

    const { billing, usage } = (await ann('GET /me/usage')).body
    expect(usage.byModel).toMatchObject([
      { id: model, textRequestCount: cloud.requests(`POST ${M}/responses`).length },
    ])
    expect(billing.balanceUsdCents).toBe(Math.floor(2000 - billing.totalSpentUsdMicros / 10_000))
    expect(billing.balanceUsdCents).toBeLessThan(2000)

    // A new prompt in the same thread must start with its own first step, not continue after the steps of the last one.
    expect((await agent.turn('@agent @say Inner.\n@say OK')).answer).toBe('OK')
    if (model.startsWith('glm')) return
    cloud.setBalance('ann@example.com', 0)
    const refused = await agent.turn('More')
    expect(refused).toMatchObject({
      status: 'failed',
      error: { message: expect.stringContaining('status 402') },
    })
    expect(refused.error!.message).toContain('balance has been used up')
  },
)

test('the page gets a commit message, the image tools a picture', async () => {
  const cloud = await openCloud()
  const ann = cloud.person('ann')
  const messages = [
    {
      role: 'system',
      content: 'Generate a useful Git commit message from the diff summary. Return plain text only.',
    },
    { role: 'user', content: 'Changed files:\nadded src/new file.ts +10 -0\nmodified a.ts +1 -1' },
  ]
  const { body } = await ann(`POST ${M}/chat/completions`, { model: 'gpt-5.5', messages, temperature: 0.2 })
  expect(body.choices[0].message.content).toBe('[Feature] Add src/new file.ts and 1 more')
  const image = await ann(`POST ${M}/images/generations`, { model: 'gpt-image-2', prompt: 'A boat' })
  expect(Buffer.from(image.body.data[0].b64_json, 'base64').toString('latin1', 1, 4)).toBe('PNG')
  expect((await ann('GET /me/usage')).body.usage).toMatchObject({
    requestCount: 2,
    byModel: [{ id: 'gpt-5.5' }],
    imageByModel: [{ id: 'gpt-image-2', imageCount: 1 }],
  })
  cloud.setBalance('ann@example.com', 0)
  const refused = await ann(`POST ${M}/chat/completions`, { model: 'gpt-5.5', messages })
  expect([refused.status, refused.body.error.code]).toEqual([402, 'insufficient_balance'])
})
