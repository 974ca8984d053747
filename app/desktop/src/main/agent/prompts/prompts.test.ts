import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AgentTaskTurnRequest, ContextResumeMessage } from '@quillmere/domain/agent-turn'
import { describe, expect, test } from 'vitest'
import { responseFormatPrompt, workProgressPrompt } from './answer-rules.ts'
import { buildContextResumePrompt } from './context-resume.ts'
import { buildQuickMessagePrompt } from './quick-message.ts'
import { buildPrompt, buildWikiMaintenancePrompt } from './task.ts'

const imageGeneration = { status: 'unavailable' as const, reason: 'No images.' }
const codex = { provider: 'quillmere' as const, thinkingLevel: 'high', imageGeneration }
const claude = { ...codex, provider: 'local-claude-code' as const }
const task: AgentTaskTurnRequest = {
  userId: 'u',
  id: 't',
  title: 'Title',
  workingBranch: 'branch',
  worktreePath: '/tree',
  prompt: ' Do it. ',
  authToken: '',
  model: '',
}

describe('a prompt', () => {
  test('of a task ends with its branch, rules, earlier messages and the request', () => {
    const { text: prompt } = buildPrompt({ ...task, projectRules: ' Be kind. ' }, codex, 'EARLIER')
    expect(prompt.slice(prompt.indexOf(workProgressPrompt) + workProgressPrompt.length)).toBe(
      [
        '\n\nTask: Title\nWorking branch: branch',
        'Additional task rules. Treat these rules as project/workflow instructions unless they conflict with higher-priority system constraints.',
        '\nProject Rules:\nBe kind.',
        `\nProject Wiki Maintenance:\n${buildWikiMaintenancePrompt('en-US')}`,
        'EARLIER\n\nUser request:\nDo it.',
      ].join('\n'),
    )
  })

  test('leaves the rules apart for an agent with a system prompt, and what changes from turn to turn', () => {
    const now = { ...task, detachedAt: 'v2', promptContext: 'FAILED' }
    const { rules = '', ...said } = buildPrompt(now, claude, 'EARLIER')
    expect(said).toEqual({
      text: 'Do it.',
      context: 'The worktree is not on the branch branch now, but on no branch, at v2.\nEARLIER\n\nFAILED',
    })
    expect(buildPrompt(task, { ...claude, thinkingLevel: 'low' }).rules).toBe(rules)
    expect(buildPrompt(now, codex, 'EARLIER').text).toContain(
      `${rules.slice(rules.indexOf('Task: '))}\n${said.context}\n\nUser request:\nDo it.`,
    )
  })

  test('names missing packages, which Node would take from the checkout around the worktree', () => {
    const checkout = mkdtempSync(join(tmpdir(), 'quillmere-'))
    const worktreePath = join(checkout, '.worktrees', 't')
    const isTold = () =>
      buildPrompt({ ...task, worktreePath }, codex).text.includes('Install its packages before you build')
    mkdirSync(worktreePath, { recursive: true })
    writeFileSync(join(worktreePath, 'package.json'), '{}')
    expect(isTold()).toBe(false)
    mkdirSync(join(checkout, 'node_modules'))
    expect(isTold()).toBe(true)
    mkdirSync(join(worktreePath, 'node_modules'))
    expect(isTold()).toBe(false)
    rmSync(checkout, { recursive: true })
  })

  test('that is raw carries only how to work', () => {
    const raw = { ...task, promptMode: 'raw' as const }
    expect(buildPrompt(raw, claude, 'EARLIER')).toEqual({ text: 'Do it.', context: 'EARLIER' })
    expect(buildPrompt(raw, codex).text).toMatch(
      /^Do it\.\n\nThinking level: high\.\n\nMulti-agent waiting:\n/,
    )
  })

  test('without text asks for a summary', () => {
    const { text: prompt } = buildPrompt({ ...task, prompt: ' ', type: 'test' }, claude, 'EARLIER')
    expect(prompt).toMatch(/integration appears connected\.\n\nTest task mode:\n/)
    expect(prompt).toMatch(/\n\nEARLIER$/)
    expect(prompt).not.toMatch(/Multi-agent waiting|Wiki Maintenance/)
  })

  test('of a Chinese project has its rules in Chinese', () => {
    const { text: prompt } = buildPrompt(
      { ...task, type: 'test', workflowRules: 'x', projectPreferredLanguage: 'zh-CN' },
      codex,
    )
    expect(prompt).toMatch(/\n测试任务模式:\n.*\n补充任务规则。.*\n\n工作流规则:\nx\n\nUser request:/s)
  })

  test('of a quick message has its rules first and its text last', () => {
    const { text } = buildQuickMessagePrompt({ userText: 'Hi', workspaceRules: 'RULES', runtime: codex })
    expect(text).toMatch(/Workspace rules:\nRULES\n- Mention/)
    expect(text.split(responseFormatPrompt)[1]).toBe(`\n${workProgressPrompt}\n\nUser message:\nHi`)
  })
})

describe('earlier messages', () => {
  const message = (body: string, role = 'user') => ({ role, author: '', body }) as ContextResumeMessage

  test('say how many there were; without any there is no block', () => {
    const resume = { messages: [message('one')], truncated: false, selectedMessages: 1, totalCharacters: 3 }
    expect(buildContextResumePrompt({ ...resume, totalMessages: 2 })).toContain(
      'Only the most recent 1 message(s)',
    )
    expect(buildContextResumePrompt({ ...resume, totalMessages: '2' as never })).not.toContain(
      'Only the most',
    )
    expect(buildContextResumePrompt({ ...resume, totalMessages: 0, messages: [] })).toBe('')
  })
})
