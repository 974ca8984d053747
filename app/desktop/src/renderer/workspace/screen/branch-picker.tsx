import { plainBranchName } from '@quillmere/domain/origin-branch'
import ChevronDown from 'lucide-solid/icons/chevron-down'
import { createEffect, createSignal, createUniqueId, For, Show } from 'solid-js'
import { t } from '../../text/t.ts'
import { useEscapeClose } from '../../ui/escape.ts'
import { FloatingBox } from '../../ui/floating-box.tsx'
import { markBidi } from '../../ui/mark-bidi.tsx'
import { MAX_SHOWN_BRANCHES, MoreBranches } from '../../ui/more-branches.tsx'
import { onPressOutside } from '../../ui/press-outside.ts'
import type { GitSyncController } from '../git-sync/controller.ts'
import '../../ui/options.css'
import './branch-picker.css'

interface BranchPickerProps {
  gitSync: GitSyncController
  label: string
  selectedBranch: string
}

/** Search field for remote branches, with a list of the matching ones. */
export function BranchPicker(props: BranchPickerProps) {
  let field!: HTMLDivElement
  const { gitSync } = props
  const listId = createUniqueId()
  const optionId = (index: number) => `${listId}-${index}`
  const [open, setOpen] = createSignal(false)
  const [marked, setMarked] = createSignal(0)
  const query = gitSync.syncMergeBranchQuery
  const shown = () => gitSync.syncMergeBranchOptions().slice(0, MAX_SHOWN_BRANCHES)
  const active = () => Math.max(0, Math.min(marked(), shown().length - 1))
  const markBranch = (name: string) => setMarked(shown().findIndex(({ branch }) => branch === name))
  /**
   * True if the tracking branch (the default target of a push) was selected before the list was opened. Opening the
   * list selects another branch. If the user then presses Escape, the tracking branch is selected again.
   */
  let wasTracking = false

  function openList(): void {
    if (gitSync.syncMergeRunning() || open()) return
    wasTracking = gitSync.syncMergeMode() === 'sync' && gitSync.syncMergeTargetKind() === 'current'
    if (wasTracking) gitSync.selectSyncMergeAlternateTarget()
    markBranch(props.selectedBranch)
    setOpen(true)
  }
  function cancel(): void {
    setOpen(false)
    gitSync.handleSyncMergeBranchInput('')
    if (wasTracking) gitSync.selectSyncMergeCurrentBranch()
  }
  useEscapeClose(open, cancel)

  function choose(branch: string): void {
    setOpen(false)
    gitSync.selectSyncMergeBranch(branch)
  }
  /**
   * Closes the list when the user clicks elsewhere, for example on the submit button. If the search field contains the
   * full name of a branch, that branch is selected.
   */
  function leave(): void {
    if (query().trim() && !gitSync.syncMergeTextUnclear()) choose(gitSync.syncMergeTarget())
    else setOpen(false)
  }
  function search(text: string): void {
    openList()
    gitSync.handleSyncMergeBranchInput(text)
    markBranch(gitSync.syncMergeTarget())
  }
  function onKeyDown(event: KeyboardEvent): void {
    const step = { ArrowDown: 1, ArrowUp: -1, Enter: 0 }[event.key]
    if (step === undefined || event.isComposing) return
    event.preventDefault()
    const option = shown()[active()]
    if (!open()) openList()
    else if (step) setMarked(active() + step)
    else if (option) choose(option.branch)
  }

  return (
    <>
      <div ref={field} class="combobox">
        <input
          class="input"
          type="text"
          role="combobox"
          autocomplete="off"
          spellcheck={false}
          aria-label={props.label}
          aria-autocomplete="list"
          aria-controls={listId}
          aria-expanded={open()}
          aria-activedescendant={open() ? optionId(active()) : undefined}
          placeholder={t('searchOriginBranches')}
          value={open() || query() ? query() : props.selectedBranch}
          disabled={gitSync.syncMergeRunning()}
          // Open the list on a click, not when the field gets the focus: opening the list selects another target
          // branch, which must not happen while the user moves through the dialog with the Tab key.
          onClick={openList}
          onInput={(event) => search(event.currentTarget.value)}
          onKeyDown={onKeyDown}
        />
        <button
          type="button"
          class="icon-button small"
          tabindex="-1"
          aria-label={t('searchOriginBranches')}
          disabled={gitSync.syncMergeRunning()}
          onClick={() => (open() ? cancel() : openList())}
        >
          <ChevronDown size={14} />
        </button>
      </div>
      <Show when={open()}>
        <BranchList
          {...props}
          id={listId}
          optionId={optionId}
          field={field}
          options={shown()}
          active={active()}
          onMark={setMarked}
          onChoose={choose}
          onLeave={leave}
        />
      </Show>
    </>
  )
}

interface BranchListProps extends BranchPickerProps {
  id: string
  optionId: (index: number) => string
  field: HTMLElement
  options: ReturnType<GitSyncController['syncMergeBranchOptions']>
  /** Index of the branch that is highlighted and would be selected with Enter. */
  active: number
  onMark: (index: number) => void
  onChoose: (branch: string) => void
  onLeave: () => void
}

const badges = { source: 'sourceBranchBadge', tracking: 'trackingBranchBadge' } as const

/**
 * List of branches below the search field. It floats above the dialog: if it moved the buttons below, a double click
 * could hit the wrong one.
 */
function BranchList(props: BranchListProps) {
  let list!: HTMLDivElement
  const { gitSync, field } = props
  onPressOutside(() => [field, list], props.onLeave)
  return (
    <FloatingBox anchor={field} width={field.offsetWidth}>
      <div
        ref={list}
        id={props.id}
        class="options branch-list"
        role="listbox"
        aria-label={t('searchOriginBranches')}
      >
        <For each={props.options} fallback={<p class="message">No matching origin branches.</p>}>
          {({ branch, role }, index) => {
            const isActive = () => props.active === index()
            return (
              <button
                ref={(option) => keepInView(option, isActive)}
                id={props.optionId(index())}
                type="button"
                role="option"
                tabindex="-1"
                classList={{ marked: isActive() }}
                aria-selected={branch === props.selectedBranch}
                disabled={gitSync.syncMergeRunning()}
                onPointerEnter={() => props.onMark(index())}
                onClick={() => props.onChoose(branch)}
              >
                <span class="cut">{markBidi(plainBranchName(branch))}</span>
                <Show when={role !== 'remote' && badges[role]}>
                  {(badge) => <span class="tag accent">{t(badge())}</span>}
                </Show>
              </button>
            )
          }}
        </For>
        <MoreBranches count={gitSync.syncMergeBranchOptions().length - props.options.length} />
      </div>
    </FloatingBox>
  )
}

const keepInView = (option: HTMLElement, isActive: () => boolean) =>
  createEffect(() => {
    if (isActive()) option.scrollIntoView({ block: 'nearest' })
  })
