import type { TaskTodo } from '@quillmere/domain/cloud-records'
import { gitOperationLabel } from '@quillmere/domain/paused-operation'
import { isTaskChatMessage } from '../../conversation/timeline.ts'
import { t } from '../../text/t.ts'
import { logWorkspaceEvent } from '../log.ts'
import { buildResolveGitConflictPrompt } from '../task-prompts.ts'
import { buildCheckTodoImplementationPrompt } from '../todo-prompt.ts'
import { buildSyncWikiPrompt } from '../wiki-prompt.ts'
import type { TaskWorkspaceProps } from './props.ts'
import type { TaskWorkspaceState } from './state.ts'

/**
 * Returns functions that send predefined prompts to the agent when the user clicks a button. The text in the composer
 * stays as it is.
 */
export function createBuiltInPrompts(
  props: TaskWorkspaceProps,
  state: TaskWorkspaceState,
  onSent: () => void,
) {
  function send(runtimePrompt: string, visibleBody: string): void {
    props.prompts.sendPrompt({ runtimePrompt, visibleBody, includeGitOperationContext: false })
    onSent()
  }

  return {
    resolveGitConflictWithAi(): void {
      const { task, binding, gitInfo } = props
      const operation = state.gitOperationState()
      if (!task || !binding || !operation || state.occupied()) return
      const { kind, conflictedFiles } = operation
      logWorkspaceEvent('info', 'resolve_conflict_with_ai_requested', {
        taskId: task.id,
        projectId: props.project.id,
        operation: kind,
        conflictedFiles,
        worktreePath: binding.worktreePath,
      })
      const count = `${conflictedFiles.length} file${conflictedFiles.length === 1 ? '' : 's'}`
      const visibleBody = `Resolve current ${gitOperationLabel(kind).toLowerCase()} conflict (${count}).`
      send(buildResolveGitConflictPrompt(gitInfo, operation), visibleBody)
    },
    syncWikiWithAi(): void {
      const { task, binding } = props
      if (!task || !binding || task.type === 'test' || state.readyQuickActionDisabled()) return
      const prompt = buildSyncWikiPrompt({
        projectName: props.project.name,
        taskTitle: task.title,
        taskId: task.id,
        workingBranch: binding.workingBranch,
        baseBranch: binding.baseBranch,
        repositoryUrl: props.project.repositoryUrl,
        recentMessages: props.messages.filter(isTaskChatMessage).filter(({ discarded }) => !discarded),
      })
      send(prompt, t('syncWikiPromptVisible'))
    },
    checkTodoImplementation(todo: TaskTodo): void {
      const { task, binding } = props
      if (!task || !binding || state.readyQuickActionDisabled()) return
      const prompt = buildCheckTodoImplementationPrompt({
        todo,
        projectName: props.project.name,
        activeTaskTitle: task.title,
        workingBranch: state.currentBranch(),
        worktreePath: state.workDir(),
      })
      send(prompt, `Check latest implementation: ${todo.title}`)
    },
  }
}

export type BuiltInPrompts = ReturnType<typeof createBuiltInPrompts>
