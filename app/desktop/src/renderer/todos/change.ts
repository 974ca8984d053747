import type { TaskTodo, TodoStatus } from '@quillmere/domain/cloud-records'
import type { TaskTodoController } from './controller.ts'

/** Moves a todo along or gives it to somebody. The list shows why that failed. */
export async function changeTodo(
  todos: TaskTodoController,
  todo: TaskTodo,
  change: { status: TodoStatus } | { ownerUserId: string },
): Promise<void> {
  const isSame = 'status' in change ? change.status === todo.status : change.ownerUserId === todo.ownerUserId
  if (!isSame) await todos.update(todo.id, change).catch(() => {})
}
