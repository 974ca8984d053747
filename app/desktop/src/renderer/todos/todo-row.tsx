import type { TaskTodo } from '@quillmere/domain/cloud-records'
import { For } from 'solid-js'
import { formatDateTime } from '../lib/time.ts'
import { markBidi } from '../ui/mark-bidi.tsx'
import type { TaskTodoController } from './controller.ts'
import {
  creatorLabel,
  kindTitle,
  optionalTodoText,
  priorityLabel,
  taskLabel,
  todoOwnerDetailLabel,
  todoTextColumns,
} from './labels.ts'
import { StatusSelect } from './status-select.tsx'
import { TodoTag } from './todo-tag.tsx'

/** The columns of the table. `TodoRow` renders the cells in the same order. */
export const columns = [
  { name: '#', width: 44 },
  { name: 'Status', width: 112 },
  { name: 'Priority', width: 68 },
  { name: 'Kind', width: 100 },
  { name: 'Title', width: 260 },
  { name: 'Task', width: 180 },
  { name: 'Owner', width: 200 },
  ...todoTextColumns.map(({ label, width }) => ({ name: label, width })),
  { name: 'Created by', width: 200 },
  { name: 'Created', width: 144 },
  { name: 'Updated', width: 144 },
  { name: 'Resolved', width: 144 },
  { name: 'TODO ID', width: 200 },
]

interface TodoRowProps {
  todo: TaskTodo
  todos: TaskTodoController
  position: number
  selected: boolean
  disabled: boolean
  onOpen: () => void
}

export const TodoRow = (props: TodoRowProps) => (
  // Row numbers start at 1, and row 1 contains the column headings. So the first todo is row 2.
  <tr
    classList={{ selected: props.selected }}
    data-status={props.todo.status}
    aria-rowindex={props.position + 1}
  >
    <td>{props.position}</td>
    <td>
      <StatusSelect
        todo={props.todo}
        todos={props.todos}
        label={`Update status for ${props.todo.title}`}
        disabled={props.disabled}
      />
    </td>
    <td>
      <TodoTag value={props.todo.priority}>{priorityLabel(props.todo.priority)}</TodoTag>
    </td>
    <td>{kindTitle(props.todo.kind)}</td>
    <td>
      <button type="button" class="todo-title" onClick={() => props.onOpen()}>
        {props.todo.title}
      </button>
    </td>
    <td>{taskLabel(props.todo)}</td>
    <td>{markBidi(todoOwnerDetailLabel(props.todo))}</td>
    <For each={todoTextColumns}>{({ field }) => <td>{optionalTodoText(props.todo[field])}</td>}</For>
    <td>{markBidi(creatorLabel(props.todo))}</td>
    <td>{formatDateTime(props.todo.createdAt)}</td>
    <td>{formatDateTime(props.todo.updatedAt)}</td>
    <td>{props.todo.resolvedAt ? formatDateTime(props.todo.resolvedAt) : '-'}</td>
    <td class="code">{props.todo.id}</td>
  </tr>
)
