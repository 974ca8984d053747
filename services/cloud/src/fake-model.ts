// A fake model, whose answer depends only on the prompt. Lines of the user's text that begin with one of these commands
// are steps, which run in order:
//   @run COMMAND             runs the command in the worktree
//   @leave COMMAND           starts the command and leaves it running
//   @tool NAME JSON          calls a tool of a tool server
//   @agent TEXT              starts a sub-agent with this prompt and waits for it
//   @think SECONDS           thinks for this time before the next step
//   @slow SECONDS            streams the answer over this time
//   @fail STATUS             makes the gateway respond with 401, 402 or 500
//   @say TEXT                sets the answer
import {
  endEvent,
  itemEvent,
  type ModelRequest,
  messageEvents,
  readTurn,
  runningSession,
  type Turn,
  thoughtEvents,
  toolCalls,
} from './agent-cli.ts'

interface Step {
  name: string
  rest: string
}

/** Returns the text that the user wrote, without the text that the client adds to the prompt. */
const userWords = (prompt: string): string =>
  prompt
    .split(/^User (?:request|message|question):[ \t]*$/m)
    .at(-1)!
    .replace(/\n\nThinking level: [^\n]*\.(?:\n\nMulti-agent waiting:[\s\S]*)?$/, '')
    .trim()

const stepsOf = (words: string): Step[] =>
  [...words.matchAll(/^@(run|leave|tool|agent|think|slow|fail|say)(?:[ \t]+(.*))?$/gm)].map(
    ([, name, rest]) => ({
      name: name!,
      rest: rest?.trim() ?? '',
    }),
  )

export function finalAnswer(prompt: string): string {
  const words = userWords(prompt)
  const reply = stepsOf(words).findLast(({ name }) => name === 'say')
  if (reply) return reply.rest
  const exact = /^Reply exactly: (.+)$/m.exec(words)
  if (exact) return exact[1]!.trim()
  if (/^Generate a useful Git commit message from the diff summary/m.test(prompt))
    return commitMessage(prompt)
  if (dailyReportPrompts.some((opening) => words.startsWith(opening))) return dailyReport(words)
  return `This is the local test model. You wrote:\n\n${words}\n\n${agentHint}`
}

const agentHint =
  'It is not an agent. For a real one, choose "Local" in the model menu: that is your own Codex or Claude Code. Or add a ' +
  'provider in the settings, under "Custom Models".'

const dailyReportPrompts = [
  'You write the daily summary for a small team that works with AI coding agents in Quillmere.',
  '你是 Quillmere 的小团队 AI Coding 每日摘要助手。',
]

/** Returns the model's answer for the daily report. An empty object makes the client use its own text for every part.
 * If the title of a task is a "@say" step, that text is the report. */
function dailyReport(words: string): string {
  const title = /^ *"title": ("@say .+"),$/m.exec(words)?.[1]
  return title ? JSON.parse(title).replace('@say ', '') : '{}'
}

function commitMessage(prompt: string): string {
  const chinese = prompt.includes('Simplified Chinese')
  const [first, ...others] = prompt.matchAll(/^(added|deleted|renamed|modified) (.+) \+\d+ -\d+$/gm)
  if (!first) return `[Improvement] ${chinese ? '更新项目' : 'Update the project'}`
  const prefix = first[1] === 'added' ? '[Feature]' : '[Improvement]'
  const verbs = chinese
    ? { added: '新增', deleted: '删除', renamed: '重命名', modified: '更新' }
    : { added: 'Add', deleted: 'Remove', renamed: 'Rename', modified: 'Update' }
  const more = chinese ? ` 等 ${others.length + 1} 个文件` : ` and ${others.length} more`
  return `${prefix} ${verbs[first[1] as keyof typeof verbs]} ${first[2]}${others.length ? more : ''}`
}

const seconds = (text: string) => (Number(text) || 0) * 1000

/** Returns the index of the next step. If the last step isn't finished, also returns the tool call with which it
 * continues. */
function resume(request: ModelRequest, { last, agentAnswered }: Turn): { next: number; open?: object } {
  if (!last) return { next: 0 }
  const { step, call, output } = last
  const calls = toolCalls(request, step)
  if (runningSession(output) !== undefined && (call === 'run' || call === 'poll'))
    return { next: step, open: calls.poll(output) }
  // The output of a successful start is JSON. Anything else is an error message: no sub-agent was started, so do not
  // wait for one.
  const hasBegun = call === 'spawn' && output.startsWith('{')
  const waits = hasBegun || (call === 'wait' && !output.includes('"timed_out":false'))
  return waits && !agentAnswered ? { next: step, open: calls.wait(output) } : { next: step + 1 }
}

interface Plan {
  /** Makes the gateway respond with this error status after the given time. */
  fail?: { status: number; afterMs: number }
  outputTokens: number
  events(inputTokens: number, signal: AbortSignal): AsyncGenerator<string>
}

/** Plans the response to a request: its thinking and text up to the next tool call or the final answer. */
export function planAnswer(request: ModelRequest): Plan {
  const turn = readTurn(request)
  const steps = stepsOf(userWords(turn.prompt))
  let { next, open: item } = resume(request, turn)
  let thinkMs = 0
  let slowMs = 0
  for (; !item && next < steps.length; next++) {
    const { name, rest } = steps[next]!
    const calls = toolCalls(request, next)
    if (name === 'run') item = calls.run(rest)
    if (name === 'leave') item = calls.leave(rest)
    if (name === 'agent') item = calls.spawn(rest)
    if (name === 'tool') {
      const [, tool, args] = /^(\S+)\s*(.*)$/.exec(rest) ?? []
      item = calls.tool(tool ?? '', parseArguments(args))
    }
    if (name === 'think') thinkMs += seconds(rest)
    if (name === 'slow') slowMs = seconds(rest)
    if (name === 'fail')
      return { fail: { status: Number(rest) || 500, afterMs: thinkMs }, outputTokens: 0, events }
  }
  const text = item ? JSON.stringify(item) : finalAnswer(turn.prompt)
  const outputTokens = Math.ceil(text.length / 4)
  return { outputTokens, events }

  async function* events(inputTokens: number, signal: AbortSignal) {
    if (thinkMs)
      yield* thoughtEvents(
        `**Thinking**\n\nThe test model thinks for ${thinkMs / 1000} seconds.`,
        thinkMs,
        signal,
      )
    if (item) yield itemEvent(item)
    else yield* messageEvents(text, slowMs, signal)
    yield endEvent(inputTokens, outputTokens)
  }
}

function parseArguments(text = ''): object {
  try {
    return JSON.parse(text || '{}')
  } catch {
    return {}
  }
}
