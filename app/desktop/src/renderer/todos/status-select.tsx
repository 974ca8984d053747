import type { TaskTodo, TodoStatus } from '@quillmere/domain/cloud-records'
import { For } from 'solid-js'
import { changeTodo } from './change.ts'
import type { TaskTodoController } from './controller.ts'
import { statusOptions } from './labels.ts'
import './todo-tag.css'

interface StatusSelectProps {
  todo: TaskTodo
  todos: TaskTodoController
  label: string
  disabled: boolean
}

/** A menu with which the user changes the status of a todo. If the change fails, the menu shows the old status
 * again. */
export const StatusSelect = (props: StatusSelectProps) => (
  <select
    class="input todo-status-select"
    data-value={props.todo.status}
    aria-label={props.label}
    disabled={props.disabled}
    onChange={async ({ currentTarget: select }) => {
      await changeTodo(props.todos, props.todo, { status: select.value as TodoStatus })
      if (select.isConnected) select.value = props.todo.status
    }}
  >
    <For each={statusOptions}>
      {({ value, label }) => (
        <option value={value} selected={props.todo.status === value}>
          {label}
        </option>
      )}
    </For>
  </select>
)
