import { DEFAULT_AGENT_MODEL } from '@quillmere/domain/catalog'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import {
  type CommitMessageResult,
  fallbackCommitMessage,
  generateCommitMessage,
} from '../workspace/commit-message.ts'
import type { Page } from './page.ts'

interface Request {
  binding: TaskWorkspaceBinding
  diffSummary: string
  fallback: string
}

/** Has the task's own model write the message of a commit, in the project's language. */
export const createCommitMessages =
  ({ session, projects }: Pick<Page, 'session' | 'projects'>) =>
  async ({ binding, diffSummary, fallback }: Request): Promise<CommitMessageResult> => {
    const token = session.token()
    if (!token)
      return fallbackCommitMessage(fallback, 'Commit message generation skipped because you are signed out.')
    const { taskId, worktreePath, model, thinkingLevel, selection } = binding
    return generateCommitMessage({
      userId: session.userId(),
      token,
      taskId,
      worktreePath,
      model: model || DEFAULT_AGENT_MODEL,
      thinkingLevel,
      selection,
      diffSummary,
      fallback,
      preferredLanguage: projects.active().preferredLanguage || 'en-US',
    })
  }
