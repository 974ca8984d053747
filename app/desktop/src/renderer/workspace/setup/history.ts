import type { SetupStep } from '@quillmere/domain/workspace-records'

/** Returns the message that is added to the conversation when the worktree is ready. */
export function formatWorkspaceSetupHistory(steps: readonly SetupStep[], worktreePath: string): string {
  const achieved = steps
    .filter(({ level, status }) => level === 'success' || status === 'ready')
    .map(({ message }) => message)
    .filter((message) => message && message !== 'Workspace ready.')
  const summary = achieved.slice(-3).join('\n') || 'Workspace setup completed.'
  return `Workspace ready.\n${summary}\nDir: ${worktreePath}`
}
