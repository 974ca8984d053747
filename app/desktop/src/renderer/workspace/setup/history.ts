import type { SetupStep } from '@quillmere/domain/workspace-records'

/** Returns the message about a finished setup that is added to the task's conversation. */
export function formatWorkspaceSetupHistory(steps: readonly SetupStep[], worktreePath: string): string {
  const achieved = steps
    .filter(({ level, status }) => level === 'success' || status === 'ready')
    .map(({ message }) => message)
    .filter((message) => message && message !== 'Workspace ready.')
  const summary = achieved.slice(-3).join('\n') || 'Workspace setup completed.'
  return `Workspace ready.\n${summary}\nDir: ${worktreePath}`
}
