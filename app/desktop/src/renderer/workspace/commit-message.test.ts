import { expect, test, vi } from 'vitest'
import { getApiRuntimeConfig } from '../cloud/client.ts'
import { useCloud } from '../lib/testing/signed-in.ts'
import { buildCommitMessagePrompt, generateCommitMessage, sanitizeCommitMessage } from './commit-message.ts'

const kit = useCloud()

const request = (token = 'token') => ({
  userId: 'usr_1',
  token,
  model: 'GPT-5.5 ',
  diffSummary: 'Changed files:\nadded a.txt +1 -0',
  preferredLanguage: 'zh-CN',
  fallback: 'Add a.txt',
})

test.each([
  ['"[Feature] Add it"\n', '[Feature] Add it'],
  ['```\n[Feature] Add it\n```', '[Feature] Add it'],
  ['```text\r\n[Feature] Add it\r\n```', '[Feature] Add it'],
  ["[Bugfix] Don't fail\n\n  Say `no`. \n", "[Bugfix] Don't fail\n\nSay `no`."],
  ['Subject\n\n\nDetail', 'Subject\nDetail'],
  [`${'x'.repeat(499)}  y`, 'x'.repeat(499)],
  ['"``"', ''],
  [undefined, ''],
])('the answer %j becomes the message %j', (answer, message) => {
  expect(sanitizeCommitMessage(answer)).toBe(message)
})

test('a model writes the message; whatever goes wrong, the commit has the suggested one', async () => {
  const generateModelText = vi.fn().mockResolvedValueOnce({ ok: true, text: '[Feature] 增加文件' })
  Object.assign(kit.main.bridge, { agent: { generateModelText } })
  expect(await generateCommitMessage(request())).toEqual({ message: '[Feature] 增加文件' })
  const prompt = buildCommitMessagePrompt(request().diffSummary, 'zh-CN')
  expect(prompt).toContain('in Simplified Chinese by default')
  expect(generateModelText).toHaveBeenCalledWith(expect.objectContaining({ prompt, timeoutMs: 60_000 }))

  const reasons = [
    [{ ok: false, error: 'No balance.' }, 'No balance.'],
    [{ ok: false }, 'Commit message generation failed.'],
    [{ ok: true, text: ' ' }, 'Commit message generation returned an empty response.'],
  ] as const
  for (const [answer, reason] of reasons) {
    generateModelText.mockResolvedValueOnce(answer)
    const notice = `${reason}\nUsing fallback commit message: Add a.txt`
    expect(await generateCommitMessage(request())).toEqual({ message: 'Add a.txt', notice })
  }
  generateModelText.mockRejectedValueOnce(new Error('No such model.'))
  expect((await generateCommitMessage(request())).notice).toContain('generation failed: No such model.\n')
})

test('without the desktop application the gateway is asked', async () => {
  const { session } = kit.person()
  // The address of the cloud is read before the bridge goes.
  await getApiRuntimeConfig()
  globalThis.quillmere = undefined
  const { message, notice } = await generateCommitMessage(request(session.token))
  expect(notice).toBeUndefined()
  expect(message).not.toBe('')
  expect((await generateCommitMessage(request('wrong'))).notice).toMatch(
    /^Commit message generation failed: .+\n/,
  )
})
