import type { TodoKind, TodoPriority, TodoStatus } from '@quillmere/domain/cloud-records'
import type { JSX } from 'solid-js'
import './todo-tag.css'

/** A todo's status, priority or kind as a coloured label, or as a coloured dot if `dot` is set. */
export const TodoTag = (props: {
  value: TodoStatus | TodoPriority | TodoKind
  dot?: boolean
  children?: JSX.Element
}) => (
  <span class={props.dot ? 'dot' : 'tag'} data-value={props.value}>
    {props.children}
  </span>
)
