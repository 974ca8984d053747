import type { ProjectMember, TaskTodo } from '@quillmere/domain/cloud-records'
import Check from 'lucide-solid/icons/check'
import ChevronDown from 'lucide-solid/icons/chevron-down'
import User from 'lucide-solid/icons/user'
import { createEffect, createMemo, createSignal, For, onCleanup, onMount, Show } from 'solid-js'
import { escapeBidi } from '../lib/escape-bidi.ts'
import { useEscapeClose } from '../ui/escape.ts'
import { FloatingBox } from '../ui/floating-box.tsx'
import { markBidi } from '../ui/mark-bidi.tsx'
import { onPressOutside } from '../ui/press-outside.ts'
import '../ui/options.css'
import { changeTodo } from './change.ts'
import type { TaskTodoController } from './controller.ts'
import { memberInitials, projectMemberDisplayLabel, todoOwnerLabel } from './labels.ts'
import { filterTodoOwnerMembers } from './rules.ts'

interface TodoOwnerPickerProps {
  todo: TaskTodo
  todos: TaskTodoController
  disabled: boolean
}

/** A button with the owner of a todo. It opens a list of members to whom the user can assign the todo. */
export function TodoOwnerPicker(props: TodoOwnerPickerProps) {
  let button!: HTMLButtonElement
  const [open, setOpen] = createSignal(false)
  return (
    <>
      <button
        ref={button}
        type="button"
        class="todo-picker owner"
        title={escapeBidi(`Owner: ${todoOwnerLabel(props.todo)}`)}
        aria-label={`Change owner for ${props.todo.title}`}
        aria-haspopup="listbox"
        aria-expanded={open()}
        aria-controls={`todo-owner-menu-${props.todo.id}`}
        aria-disabled={props.disabled}
        onClick={() => setOpen(!open() && !props.disabled)}
      >
        <User size={12} />
        <span class="cut">{markBidi(todoOwnerLabel(props.todo))}</span>
        <ChevronDown size={12} />
      </button>
      <Show when={open()}>
        <OwnerMenu {...props} button={button} onClose={() => setOpen(false)} />
      </Show>
    </>
  )
}

const WIDTH_PX = 264

function OwnerMenu(props: TodoOwnerPickerProps & { button: HTMLElement; onClose: () => void }) {
  let box!: HTMLDivElement
  let search!: HTMLInputElement
  const listId = `todo-owner-options-${props.todo.id}`
  const optionId = (index: number) => `todo-owner-${props.todo.id}-${index}`
  const [query, setQuery] = createSignal('')
  const [activeIndex, setActiveIndex] = createSignal(0)
  const filteredMembers = createMemo(() => filterTodoOwnerMembers(props.todos.members(), query()))
  const active = () => Math.min(activeIndex(), filteredMembers().length - 1)

  useEscapeClose(
    () => true,
    () => props.onClose(),
  )
  onPressOutside(
    () => [box, props.button],
    () => props.onClose(),
  )
  onMount(() => search.focus())
  const { button } = props
  onCleanup(() => button.focus({ preventScroll: true }))

  function choose({ userId }: ProjectMember): void {
    props.onClose()
    void changeTodo(props.todos, props.todo, { ownerUserId: userId })
  }
  function onKeyDown(event: KeyboardEvent): void {
    if (event.isComposing) return
    if (event.key === 'Tab') props.onClose()
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    const member = filteredMembers()[active()]
    if (!step && (event.key !== 'Enter' || !member)) return
    event.preventDefault()
    if (!step) choose(member!)
    else if (member) setActiveIndex((active() + step + filteredMembers().length) % filteredMembers().length)
  }
  const emptyMessage = () =>
    query().trim()
      ? 'No matching project member'
      : props.todos.membersError() || 'No project members available'

  return (
    <FloatingBox
      id={`todo-owner-menu-${props.todo.id}`}
      anchor={props.button}
      width={WIDTH_PX}
      class="todo-owner-menu"
    >
      <div ref={box}>
        <input
          ref={search}
          class="input"
          role="combobox"
          autocomplete="off"
          aria-label="Search project members"
          aria-autocomplete="list"
          aria-expanded="true"
          aria-controls={listId}
          aria-activedescendant={active() < 0 ? undefined : optionId(active())}
          placeholder="Name or email"
          value={query()}
          onInput={(event) => {
            setQuery(event.currentTarget.value)
            setActiveIndex(0)
          }}
          onKeyDown={onKeyDown}
        />
        <div
          id={listId}
          class="options"
          role="listbox"
          tabindex="-1"
          aria-label={`Owner for ${props.todo.title}`}
          // Prevent the press from taking the focus from the search field.
          onMouseDown={(event) => event.preventDefault()}
        >
          <For each={filteredMembers()} fallback={<p class="message">{emptyMessage()}</p>}>
            {(member, index) => (
              <button
                type="button"
                id={optionId(index())}
                class="todo-member"
                classList={{ marked: active() === index() }}
                role="option"
                tabindex="-1"
                aria-selected={member.userId === props.todo.ownerUserId}
                ref={(row) =>
                  createEffect(() => active() === index() && row.scrollIntoView({ block: 'nearest' }))
                }
                onPointerMove={() => setActiveIndex(index())}
                onClick={() => choose(member)}
              >
                <span class="avatar">{memberInitials(member)}</span>
                <span class="cut">
                  {markBidi(projectMemberDisplayLabel(member))}
                  <small class="cut">{member.email}</small>
                </span>
                <Show when={member.userId === props.todo.ownerUserId}>
                  <Check size={14} />
                </Show>
              </button>
            )}
          </For>
        </div>
      </div>
    </FloatingBox>
  )
}
