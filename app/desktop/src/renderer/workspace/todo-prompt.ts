import type { TaskTodo } from '@quillmere/domain/cloud-records'
import { todoTexts } from '../todos/labels.ts'

interface CheckTodoPromptInput {
  todo: TaskTodo
  projectName: string
  activeTaskTitle: string
  workingBranch: string
  worktreePath: string
}

/**
 * Returns a prompt that asks the agent whether the worktree already contains what a todo describes. The agent may
 * change nothing except the todo's status.
 */
export function buildCheckTodoImplementationPrompt(input: CheckTodoPromptInput): string {
  const { todo } = input
  const number = todo.taskDisplayNo ? `#${todo.taskDisplayNo} ` : ''
  const ownerId = todo.ownerUserId || todo.creatorUserId
  return `Check the latest implementation available in the current task worktree for this existing TODO.

Workspace context:
- Project: ${input.projectName}
- Active task: ${input.activeTaskTitle}
- Working branch: ${input.workingBranch || 'unknown'}
- Worktree: ${input.worktreePath || 'unknown'}

TODO context:
- ID: ${todo.id}
- Source task: ${number}${todo.taskTitle || todo.taskId}
- Kind: ${todo.kind}
- Status: ${todo.status}
- Priority: ${todo.priority}
- Owner: ${todo.ownerName || todo.ownerEmail || ownerId} (${ownerId})
- Title: ${todo.title}
${evidence(todo)}

Instructions:
1. Inspect the current worktree, relevant source files, tests, and existing Git history. Do not assume the TODO is current or already implemented.
2. Run focused read-only verification commands when useful. Do not fetch, switch branches, edit files, or otherwise change repository state.
3. Compare the implementation against the TODO title and recorded evidence.
4. Return one verdict: implemented, partially implemented, not implemented, or unverifiable.
5. Support the verdict with concise file paths, relevant symbols or line references, and test or command evidence.
6. If and only if the verdict is implemented, update TODO ${todo.id} to resolved with \`quillmere-todo.update_task_todo\` when the tool is available. Do not update any other TODO fields or records.
7. For partially implemented, not implemented, or unverifiable verdicts, do not change TODO status. Never create or delete TODO records during this check.`
}

function evidence(todo: TaskTodo): string {
  const recorded = todoTexts.flatMap(({ label, field }) => {
    const text = todo[field]?.trim()
    return text ? [`- ${label}: ${text}`] : []
  })
  return recorded.join('\n') || '- No additional structured evidence is recorded.'
}
