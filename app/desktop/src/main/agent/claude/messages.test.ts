import { expect, test } from 'vitest'
import { claudeCodeExitMessage, readClaudeResultError } from './messages.ts'
import { modelFamily, offeredModels, withOfferedModels } from './model.ts'

test.each([
  ['what standard error says', [1, 'Broken.', 'Hello'], 'Broken.'],
  ['the result beside a warning', [1, 'Old settings.', 'Hello', 'Failed.'], 'Old settings.\n\nFailed.'],
  ['one reason that both give', [1, 'Error: Failed.', '', 'Failed.'], 'Error: Failed.'],
  ['what the result says', [1, '', 'Hello', 'Failed.'], 'Failed.'],
  ['an answer that tells of a limit', [1, '', 'You hit a rate limit.'], 'You hit a rate limit.'],
  ['an answer that is an error', [1, '', 'Failed to read it.'], 'Failed to read it.'],
  [
    'an answer that only sounds like one',
    [1, '', 'It was insufficiently tested.'],
    'Claude Code exited with code 1 after partial output:\n\nIt was insufficiently tested.',
  ],
  ['nothing', [null, '', ''], 'Claude Code exited with code unknown.'],
] as const)('a bad end is explained by %s', (_, [code, standardError, answer, result], message) => {
  expect(claudeCodeExitMessage(code, standardError, answer, result)).toBe(message)
})

test('a result that is an error gives its errors, else its text', () => {
  expect(readClaudeResultError({ is_error: true, errors: ['One.', 'Two.'], result: 'x' })).toBe('One.\nTwo.')
  expect(readClaudeResultError({ is_error: true, result: 'Low balance' })).toBe('Low balance')
  expect(readClaudeResultError({ is_error: false, result: 'Fine' })).toBeUndefined()
})

test('the model that was chosen counts, unless the settings of a company or a cloud name another', () => {
  const families = offeredModels.map(modelFamily)
  expect(families).toContain('opus')
  expect(new Set(families).size).toBe(families.length)
  const name = 'ANTHROPIC_DEFAULT_OPUS_MODEL'
  const chosen = (env: NodeJS.ProcessEnv) => withOfferedModels(env)[name]
  expect([{}, { [name]: 'ours' }, { CLAUDE_CODE_USE_BEDROCK: '1' }].map(chosen)).toEqual([
    'claude-opus-4-8',
    'ours',
    undefined,
  ])
})
