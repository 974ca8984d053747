// The user's own Codex, after the user has signed in with another account.
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openTurns } from '../testing/agent-turns.ts'
import { startGateway } from './model-gateway.ts'

test('the next prompt is paid by the new account, and its conversation goes on', async () => {
  const gateway = await startGateway((ask) => {
    // Finds the key that sealed the reasoning sent along in the history. If the input holds
    // "sealed for Bearer one", the group yields "Bearer one"; an input without a seal yields
    // undefined and passes the check below.
    const sealed = /sealed for ([\w ]+)/.exec(JSON.stringify(ask.body.input))?.[1]
    // A seal is accepted only from the key that made it, so the turn of the second account can
    // succeed only if its request leaves the old seal out.
    if (sealed && sealed !== ask.key) return ask.refuse('The encrypted content sealed could not be verified.')
    ask.think(`sealed for ${ask.key}`)
    return ask.say(`Paid by ${ask.key}.`)
  })
  const vendor = join(
    import.meta.dirname,
    `../../node_modules/@openai/codex-${process.platform}-${process.arch}/vendor`,
  )
  const { app, makeTask } = await openTurns(
    { model: 'local-gpt-5.5', thinkingLevel: 'high' },
    { QUILLMERE_LOCAL_CODEX_BINARY: join(vendor, readdirSync(vendor)[0]!, 'bin', 'codex') },
  )
  try {
    const codexHome = join(app.home, '.codex')
    mkdirSync(codexHome)
    writeFileSync(
      join(codexHome, 'config.toml'),
      `model_provider = "test"\n[model_providers.test]\nname = "Test"\nwire_api = "responses"\n` +
        `base_url = "${gateway.url}"\nrequires_openai_auth = true\n`,
    )
    const { run } = makeTask('accounts')
    const messages = [{ role: 'user' as const, author: 'Ann', body: 'The word is heron.' }]
    const contextResume = {
      messages,
      truncated: false,
      totalMessages: 1,
      selectedMessages: 1,
      totalCharacters: 18,
    }
    const ask = async (key: string, threadId?: string) => {
      // The login must be on disk before run starts. With tokens null, the key is the only
      // credential in the file.
      writeFileSync(join(codexHome, 'auth.json'), JSON.stringify({ OPENAI_API_KEY: key, tokens: null }))
      return run('go', { threadId, contextResume })
    }
    const first = await ask('one')
    expect(first.finalMessage).toBe('Paid by Bearer one.')
    // Codex has written its login file again, but with the same account.
    expect(await ask('one', first.threadId)).toMatchObject({ sessionReused: true, threadId: first.threadId })
    // Hands over the thread id that belongs to the first account, so the switch happens in the
    // middle of a conversation.
    const other = await ask('two', first.threadId)
    expect(other).toMatchObject({ ok: true, finalMessage: 'Paid by Bearer two.' })
    // The prompt is just "go". The word stands in the message of contextResume, so finding it in
    // the last request shows that the conversation went along.
    expect(JSON.stringify(gateway.calls.at(-1)!.input)).toContain('heron')
  } finally {
    await app.close()
    gateway.close()
  }
})
