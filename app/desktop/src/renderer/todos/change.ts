import type { TaskTodo, TodoStatus } from '@quillmere/domain/cloud-records'
import type { TaskTodoController } from './controller.ts'

/** Changes the status or the owner of a todo. Never rejects, because the list of todos shows the error. */
export async function changeTodo(
  todos: TaskTodoController,
  todo: TaskTodo,
  change: { status: TodoStatus } | { ownerUserId: string },
): Promise<void> {
  const isSame = 'status' in change ? change.status === todo.status : change.ownerUserId === todo.ownerUserId
  if (!isSame) await todos.update(todo.id, change).catch(() => {})
}
