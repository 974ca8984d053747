import { expect, test, vi } from 'vitest'
import { buildCommitMessagePrompt, generateCommitMessage, sanitizeCommitMessage } from './commit-message.ts'
import type { generateModelText } from './model-text.ts'

const request = {
  writer: { model: 'GPT-5.5', preferredLanguage: 'zh-CN' },
  diffSummary: 'Changed files:\nadded a.txt +1 -0',
  fallback: 'Add a.txt',
}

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
  const generate = vi.fn<typeof generateModelText>()
  const provider = { model: 'GPT-5.5', provider: 'quillmere' } as const
  generate.mockResolvedValueOnce({ ok: true, text: '[Feature] 增加文件', ...provider })
  expect(await generateCommitMessage(request, generate)).toEqual({ message: '[Feature] 增加文件' })
  const prompt = buildCommitMessagePrompt(request.diffSummary, 'zh-CN')
  expect(prompt).toContain('in Simplified Chinese by default')
  expect(generate).toHaveBeenCalledWith(expect.objectContaining({ prompt, timeoutMs: 60_000 }))

  const reasons = [
    [{ ok: false, error: 'No balance.' }, 'No balance.'],
    [{ ok: false }, 'Commit message generation failed.'],
    [{ ok: true, text: ' ' }, 'Commit message generation returned an empty response.'],
  ] as const
  for (const [answer, reason] of reasons) {
    generate.mockResolvedValueOnce({ ...answer, ...provider })
    const notice = `${reason}\nUsing fallback commit message: Add a.txt`
    expect(await generateCommitMessage(request, generate)).toEqual({ message: 'Add a.txt', notice })
  }
  generate.mockRejectedValueOnce(new Error('No such model.'))
  expect((await generateCommitMessage(request, generate)).notice).toContain(
    'generation failed: No such model.\n',
  )
})
