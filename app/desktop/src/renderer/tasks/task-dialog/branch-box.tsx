import { createEffect, createMemo, createSignal, createUniqueId, For, type JSX, on, Show } from 'solid-js'
import { escapeBidi } from '../../lib/escape-bidi.ts'
import { useEscapeClose } from '../../ui/escape.ts'
import { FloatingBox } from '../../ui/floating-box.tsx'
import { markBidi } from '../../ui/mark-bidi.tsx'
import { MAX_SHOWN_BRANCHES, MoreBranches } from '../../ui/more-branches.tsx'
import '../../ui/options.css'

interface BranchBoxProps {
  label: string
  placeholder: string
  branches: readonly string[]
  value: string
  /** Called when the user has chosen a branch from the list or typed a name. */
  onChange: (branch: string) => void
  /** Content below the input, such as a hint. */
  children?: JSX.Element
}

/** An input for a branch name with a list of the existing branches that match. The user can choose one of them or
 * type any other name. */
export function BranchBox(props: BranchBoxProps) {
  let input!: HTMLInputElement
  const listId = createUniqueId()
  const optionId = (index: number) => `${listId}-${index}`
  const [open, setOpen] = createSignal(false)
  const [query, setQuery] = createSignal('')
  const [marked, setMarked] = createSignal(-1)
  const matching = createMemo(() => {
    const wanted = query().trim().toLowerCase()
    return props.branches.filter((branch) => branch.toLowerCase().includes(wanted))
  })
  const found = createMemo(() => matching().slice(0, MAX_SHOWN_BRANCHES))
  createEffect(on(found, () => setMarked(-1), { defer: true }))
  useEscapeClose(open, () => setOpen(false))

  function search(text: string): void {
    setQuery(text)
    setOpen(true)
  }
  function take(branch: string): void {
    setOpen(false)
    if (branch.trim()) props.onChange(branch.trim())
  }
  const takeTyped = () => {
    if (open()) take(query())
  }
  /** Highlights the next option (`step` 1) or the previous one (-1). After the last option comes the first. */
  function mark(step: number): void {
    const count = found().length
    const from = marked() < 0 && step < 0 ? 0 : marked()
    if (count) setMarked((from + step + count) % count)
  }
  function onKeyDown(event: KeyboardEvent): void {
    if (event.isComposing) return
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step) {
      event.preventDefault()
      if (open()) mark(step)
      else search('')
    }
    if (event.key !== 'Enter' || !open()) return
    const branch = found()[marked()]
    // If an option is highlighted, Enter only selects it. Otherwise Enter takes the typed text and submits the form.
    if (branch) event.preventDefault()
    take(branch ?? query())
  }

  return (
    <div>
      <label class="field">
        <span class="label">{props.label}</span>
        <input
          ref={input}
          class="input"
          role="combobox"
          autocomplete="off"
          spellcheck={false}
          aria-autocomplete="list"
          aria-expanded={open() && found().length > 0}
          aria-controls={listId}
          aria-activedescendant={open() && marked() >= 0 ? optionId(marked()) : undefined}
          placeholder={open() && !query() ? props.value || props.placeholder : props.placeholder}
          title={props.value}
          value={open() ? query() : props.value}
          onFocus={() => search('')}
          onPointerDown={() => document.activeElement === input && !open() && search('')}
          onInput={(event) => search(event.currentTarget.value)}
          onKeyDown={onKeyDown}
          // Keep the list open if the user has only switched to another window, for example to look up the branch's
          // name. The input is then still the document's active element.
          onBlur={() => document.activeElement !== input && takeTyped()}
        />
      </label>
      {props.children}
      <Show when={open() && found().length}>
        <FloatingBox
          anchor={input}
          width={input.offsetWidth}
          id={listId}
          role="listbox"
          tabindex="-1"
          aria-label={props.label}
          // Prevent the press from taking the focus from the input, because the list closes when the input loses the
          // focus.
          onMouseDown={(event) => event.preventDefault()}
        >
          <div class="options">
            <For each={found()}>
              {(branch, index) => (
                <button
                  type="button"
                  id={optionId(index())}
                  class="cut"
                  classList={{ marked: marked() === index() }}
                  role="option"
                  tabindex="-1"
                  aria-selected={branch === props.value}
                  title={escapeBidi(branch)}
                  ref={(row) =>
                    createEffect(() => marked() === index() && row.scrollIntoView({ block: 'nearest' }))
                  }
                  onClick={() => take(branch)}
                >
                  {markBidi(branch)}
                </button>
              )}
            </For>
            <MoreBranches count={matching().length - found().length} />
          </div>
        </FloatingBox>
      </Show>
    </div>
  )
}
