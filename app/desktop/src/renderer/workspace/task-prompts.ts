import { gitOperationLabel } from '@quillmere/domain/paused-operation'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import { wellFormed } from '@quillmere/domain/text'
import type { GitOperationKind, GitOperationState, TaskGitInfo } from '@quillmere/domain/workspace-records'
import {
  formatTaskOperationFallbackBody,
  isTaskChatMessage,
  isTaskOperationMessage,
  type TaskTimelineItem,
} from '../conversation/timeline.ts'

/**
 * Maximum length of an error message that the agent gets. Git hooks print the whole output of their tools. The end is
 * kept, because the reason is usually there.
 */
const MAX_FAILURE_LENGTH = 4000

const lines = (...parts: string[]): string => parts.join('\n')

/**
 * Returns the text that the agent gets for a prompt from the composer: the user's text and the paths of the attached
 * images.
 */
export function buildTaskRuntimePrompt(
  text: string,
  attachments: readonly ImageAttachment[],
  conversation: 'task' | 'quick message' = 'task',
): string {
  const body = text.trim()
  if (attachments.length === 0) return body
  const images = attachments.flatMap(({ name, mimeType, width, height, localPath }, index) => [
    `${index + 1}. ${name} (${mimeType}${width && height ? `, ${width}x${height}` : ''})`,
    `   local path: ${localPath}`,
  ])
  return lines(
    body || 'Please inspect the attached image(s).',
    '',
    `Attached images are saved as local files for this Quillmere ${conversation}. Use these paths if the runtime needs to inspect them:`,
    ...images,
  )
}

const describeOperation = (
  operation: string,
  gitInfo: TaskGitInfo,
  { branch, target, conflictedFiles }: GitOperationState,
) => [
  `- Operation: ${operation}`,
  `- Working branch: ${branch || gitInfo.workingBranch || 'unknown'}`,
  `- Source branch: ${target || gitInfo.targetBranch || 'unknown'}`,
  `- Worktree: ${gitInfo.worktreePath || 'unknown'}`,
  '- Conflicted files:',
  ...(conflictedFiles.length > 0
    ? conflictedFiles.map((file) => `- ${file}`)
    : ['- No conflicted files reported by Git.']),
]

/**
 * Returns a text that tells the agent about a Git operation that has stopped, such as a rebase with conflicts. Returns
 * an empty string if there is none.
 */
export function buildGitOperationRuntimeContext(gitInfo: TaskGitInfo): string {
  const state = gitInfo.operationState
  if (!state) return ''
  return lines(
    'Current Git operation context:',
    ...describeOperation(state.kind === 'unknown' ? 'Git operation' : state.kind, gitInfo, state),
    '',
    'When resolving conflicts, inspect the files and `git status` first. Preserve both sides when the intent is clear. If a semantic or product decision is required, stop and ask the user which side to keep. After resolving all conflicts, stage the resolved files and continue the Git operation; do not abort unless the user explicitly asks.',
  )
}

/**
 * Returns a text that tells the agent about the Git operation that has failed right before the user's prompt, because
 * the prompt may only say "Fix that". Returns an empty string if there was none.
 */
export function buildFailedOperationContext(before: readonly TaskTimelineItem[]): string {
  // Skip prompts that the agent never received: they have not told the agent about the failure.
  const last = before.findLast((item) =>
    isTaskChatMessage(item) ? !item.unheard : isTaskOperationMessage(item),
  )
  if (!last || !isTaskOperationMessage(last) || last.payload.status !== 'failed') return ''
  const error = wellFormed((last.payload.error ?? '').slice(-MAX_FAILURE_LENGTH))
  const failure = formatTaskOperationFallbackBody({ ...last.payload, error })
  return lines('The user has just tried this in Quillmere, and it has failed:', failure)
}

const gitContinueCommand = (kind: GitOperationKind): string =>
  kind === 'unknown' ? 'git commit' : `git ${kind} --continue`

export const buildResolveGitConflictPrompt = (gitInfo: TaskGitInfo, state: GitOperationState): string =>
  lines(
    'Resolve the current Git conflict in this task worktree.',
    '',
    'Context:',
    ...describeOperation(gitOperationLabel(state.kind), gitInfo, state),
    '',
    'Instructions:',
    '1. Run `git status` first and inspect each conflicted file.',
    '2. Edit the files to remove conflict markers and preserve both sides when the intent is clear.',
    '3. If a conflict requires a semantic/product decision, stop and ask me what to keep.',
    `4. After all conflicts are resolved, run \`git add\` for the resolved files and then \`${gitContinueCommand(state.kind)}\`.`,
    '5. If another conflict appears, repeat the same process. Do not abort the Git operation unless I explicitly ask.',
  )
