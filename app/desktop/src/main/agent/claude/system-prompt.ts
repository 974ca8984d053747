import { writeFileSafely } from '../../shell/write-file.ts'
import { fileState } from '../runtime/file-facts.ts'
import { claudeRulesPath } from '../runtime/homes.ts'
import { knowsOption } from '../runtime/launch.ts'
import type { AgentSessionInput } from '../session-records.ts'

/** Rule for folders below an added directory, because the CLI reads only the CLAUDE.md at the top of the
 * directory. */
const folderRules =
  'Before you work in a folder, read the CLAUDE.md that lies in it or in a folder above it, where there is one, and follow it.'

/** Returns the arguments that add rules to the CLI's own system prompt. They name a file, because every user of the
 * machine can read a command line, and its length is limited. */
export async function systemPromptArgs(
  binary: string,
  { userId, taskId, permissionMode, isOneShot }: AgentSessionInput,
  rules: string,
): Promise<string[]> {
  const texts = [rules, permissionMode === 'full-access' || isOneShot ? '' : folderRules].filter(Boolean)
  if (texts.length === 0) return []
  const path = claudeRulesPath(userId, taskId)
  const [isRecorded] = await Promise.all([
    recordsSystemPrompt(binary),
    writeFileSafely(path, texts.join('\n\n'), { mode: 0o600, outlivesCrash: false }),
  ])
  return ['--append-system-prompt-file', path, ...(isRecorded ? ['--system-prompt-snapshot', 'off'] : [])]
}

const recorders = new Map<string, Promise<boolean>>()

/** True if the CLI continues a conversation with its first system prompt, unless told otherwise. It would then ignore
 * changed rules. */
function recordsSystemPrompt(binary: string): Promise<boolean> {
  const program = `${binary} ${fileState(binary)}`
  const known = recorders.get(program) ?? knowsOption(binary, '--system-prompt-snapshot').catch(() => false)
  recorders.set(program, known)
  return known
}
