import { plainBranchName } from '@quillmere/domain/origin-branch'
import ChevronDown from 'lucide-solid/icons/chevron-down'
import { createEffect, createUniqueId, For, Show } from 'solid-js'
import { t } from '../../text/t.ts'
import { exactText } from '../../ui/exact-text.tsx'
import { FloatingBox } from '../../ui/floating-box.tsx'
import { MoreBranches } from '../../ui/more-branches.tsx'
import { onPressOutside } from '../../ui/press-outside.ts'
import type { GitSyncController } from '../git-sync/controller.ts'
import '../../ui/options.css'
import './branch-picker.css'

interface BranchPickerProps {
  gitSync: GitSyncController
  label: string
  selectedBranch: string
}

/** Finds one of the remote's branches. */
export function BranchPicker(props: BranchPickerProps) {
  let field!: HTMLDivElement
  const { gitSync } = props
  const listId = createUniqueId()
  const optionId = (index: number) => `${listId}-${index}`
  const isOpen = gitSync.syncMergeBranchListOpen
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
          aria-expanded={isOpen()}
          aria-activedescendant={isOpen() ? optionId(gitSync.syncMergeBranchActiveIndex()) : undefined}
          placeholder={t('searchOriginBranches')}
          value={gitSync.syncMergeBranchInputValue()}
          disabled={gitSync.syncMergeRunning()}
          // Not on focus: who only passes with Tab must not change where the branch is pushed to.
          onClick={gitSync.openSyncMergeBranchPicker}
          onInput={(event) => gitSync.handleSyncMergeBranchInput(event.currentTarget.value)}
          onKeyDown={gitSync.handleSyncMergeBranchKeyDown}
        />
        <button
          type="button"
          class="icon-button small"
          tabindex="-1"
          aria-label={t('searchOriginBranches')}
          disabled={gitSync.syncMergeRunning()}
          onClick={() =>
            isOpen() ? gitSync.closeSyncMergeBranchPicker() : gitSync.openSyncMergeBranchPicker()
          }
        >
          <ChevronDown size={14} />
        </button>
      </div>
      <Show when={isOpen()}>
        <BranchList {...props} id={listId} optionId={optionId} field={field} />
      </Show>
    </>
  )
}

interface BranchListProps extends BranchPickerProps {
  id: string
  optionId: (index: number) => string
  field: HTMLElement
}

const badges = { source: 'sourceBranchBadge', tracking: 'trackingBranchBadge' } as const

/** Beside the field, so that nothing moves under a pointer that presses twice. */
function BranchList(props: BranchListProps) {
  let list!: HTMLDivElement
  const { gitSync, field } = props
  onPressOutside(() => [field, list], gitSync.leaveSyncMergeBranchPicker)
  return (
    <FloatingBox anchor={field} width={field.offsetWidth}>
      <div
        ref={list}
        id={props.id}
        class="options branch-list"
        role="listbox"
        aria-label={t('searchOriginBranches')}
      >
        <For
          each={gitSync.syncMergeBranchOptions()}
          fallback={<p class="message">No matching origin branches.</p>}
        >
          {({ branch, role }, index) => {
            const isActive = () => gitSync.syncMergeBranchActiveIndex() === index()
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
                onPointerEnter={() => gitSync.setSyncMergeBranchActiveIndex(index())}
                onClick={() => gitSync.selectSyncMergeBranch(branch)}
              >
                <span class="cut">{exactText(plainBranchName(branch))}</span>
                <Show when={role !== 'remote' && badges[role]}>
                  {(badge) => <span class="tag accent">{t(badge())}</span>}
                </Show>
              </button>
            )
          }}
        </For>
        <MoreBranches count={gitSync.moreSyncMergeBranches()} />
      </div>
    </FloatingBox>
  )
}

const keepInView = (option: HTMLElement, isActive: () => boolean) =>
  createEffect(() => {
    if (isActive()) option.scrollIntoView({ block: 'nearest' })
  })
