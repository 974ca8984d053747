import type { ModelTextRequest } from '@quillmere/domain/model-text'
import { isChinese } from '@quillmere/domain/preferred-language'
import { cutText } from '@quillmere/domain/text'

export function buildAgentTextPrompt({ prompt, messages = [] }: ModelTextRequest): string {
  return (
    prompt?.trim() ||
    messages
      .map(({ role, content }) => ({ role, text: content.trim() }))
      .filter(({ text }) => text)
      .map(({ role, text }) => `${role.toUpperCase()}:\n${text}`)
      .join('\n\n')
  )
}

export const buildCommitMessagePrompt = (diffSummary: string, language: string | undefined): string =>
  [
    'Generate a useful Git commit message from the diff summary below.',
    '',
    'Rules:',
    '- Return plain text only.',
    '- The first line must start with exactly one prefix: [Feature], [Improvement], or [Bugfix].',
    '- Keep the first line concise and imperative, preferably under 90 characters.',
    '- After a blank line, add 1-3 short body lines when useful.',
    '- Mention changed functional modules, the basic implementation approach, and known follow-up or partial-work context when the diff supports it.',
    commitLanguageRule(language),
    '- Do not use markdown, quotes, bullets, explanations, or code fences.',
    '- Do not inspect files, run commands, or modify the workspace.',
    '',
    'Diff summary:',
    diffSummary,
  ].join('\n')

const commitLanguageRule = (language: string | undefined): string =>
  `- ${commitLanguageInstruction(language)}`

export const commitLanguageInstruction = (language: string | undefined): string =>
  `Write the commit message in ${isChinese(language) ? 'Simplified Chinese' : 'English'} by default. Keep professional terms in English, such as rebase, worktree, commit, branch, and diff.`

/** Returns a commit message without the quotes, headings and extra empty lines that models add although the prompt
 * forbids them. */
export function sanitizeCommitSubject(text = ''): string {
  const lines = text
    .replace(/^["'`]+|["'`]+$/g, '')
    .split(/\r?\n/)
    .map((line) => line.trim().replace(/^commit message:\s*/i, ''))
  return cutText(
    lines
      .join('\n')
      .replace(/\n{3,}/g, '\n\n')
      .trim(),
    500,
  ).trim()
}

export const sanitizePlainText = (text = ''): string => text.replace(/[`"']/g, '').trim()
