import ChevronDown from 'lucide-solid/icons/chevron-down'
import FileText from 'lucide-solid/icons/file-text'
import { createSignal, For, Show } from 'solid-js'
import { t } from '../text/t.ts'
import { Menu, MenuItem } from '../ui/menu.tsx'
import type { DailySummaryHistoryItem } from './records.ts'
import { formatGeneratedAt } from './times.ts'

interface HistoryDropdownProps {
  activeHistory: DailySummaryHistoryItem
  histories: readonly DailySummaryHistoryItem[]
  onSelect: (id: string) => void
}

/** A menu from which the user opens a saved summary of the project. */
export function HistoryDropdown(props: HistoryDropdownProps) {
  let button!: HTMLButtonElement
  const [open, setOpen] = createSignal(false)
  const choose = (id: string) => {
    setOpen(false)
    props.onSelect(id)
  }
  return (
    <div class="summary-history">
      <button
        ref={button}
        type="button"
        class="button"
        aria-haspopup="menu"
        aria-expanded={open()}
        aria-label={t('dailySummaryHistory')}
        title={t('dailySummaryHistory')}
        onClick={() => setOpen(!open())}
      >
        <FileText size={14} />
        <span class="cut">{props.activeHistory.rangeLabel}</span>
        <ChevronDown size={14} />
      </button>
      <Show when={open()}>
        <Menu button={button} label={t('dailySummaryHistory')} onClose={() => setOpen(false)}>
          <For each={props.histories}>
            {(item) => (
              <MenuItem
                icon={<FileText size={14} />}
                label={item.rangeLabel}
                hint={`${t('dailySummaryGeneratedAt')}: ${formatGeneratedAt(item.generatedAt)}`}
                checked={item.id === props.activeHistory.id}
                onChoose={() => choose(item.id)}
              />
            )}
          </For>
        </Menu>
      </Show>
    </div>
  )
}
