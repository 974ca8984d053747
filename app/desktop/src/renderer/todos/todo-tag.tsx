import type { TodoKind, TodoPriority, TodoStatus } from '@quillmere/domain/cloud-records'
import type { JSX } from 'solid-js'
import './todo-tag.css'

/** Tag or dot in the colour of a status, priority or kind. */
export const TodoTag = (props: {
  value: TodoStatus | TodoPriority | TodoKind
  dot?: boolean
  children?: JSX.Element
}) => (
  <span class={props.dot ? 'dot' : 'tag'} data-value={props.value}>
    {props.children}
  </span>
)
