import type { TaskScope } from '@quillmere/domain/cloud-records'
import ChevronDown from 'lucide-solid/icons/chevron-down'
import ListFilter from 'lucide-solid/icons/list-filter'
import { createSignal, createUniqueId, For, Show } from 'solid-js'
import { t } from '../text/t.ts'
import { ListSearch } from '../ui/list-search.tsx'
import { formatTaskStatusFilter, TASK_STATUS_FILTER_OPTIONS } from './labels.ts'
import type { TaskStatusFilter } from './rules.ts'
import '../ui/segments.css'
import './task-filters.css'

export interface TaskFilterProps {
  taskFilter: TaskScope
  taskStatusFilter: TaskStatusFilter
  searchQuery: string
  loading: boolean
  onSetTaskFilter: (scope: TaskScope) => void
  onSetTaskStatusFilter: (status: TaskStatusFilter) => void
  onSearchTasks: (text: string) => void
  onRefreshTasks: () => void
}

const SCOPES = ['mine', 'all'] as const

/** Which tasks the list shows, folded away until somebody wants to change it. */
export function TaskFilters(props: TaskFilterProps) {
  const panelId = createUniqueId()
  const [expanded, setExpanded] = createSignal(false)
  const activeFilterCount = () =>
    Number(props.taskFilter !== 'mine') +
    Number(props.taskStatusFilter !== 'all') +
    Number(Boolean(props.searchQuery.trim()))
  return (
    <div class="task-filters">
      <button
        type="button"
        class="filter-toggle"
        classList={{ active: activeFilterCount() > 0 }}
        aria-expanded={expanded()}
        aria-controls={panelId}
        onClick={() => setExpanded(!expanded())}
      >
        <ListFilter size={14} />
        {t('filter')}
        <Show when={activeFilterCount()}>
          <span class="filter-count">{activeFilterCount()}</span>
        </Show>
        <ChevronDown size={14} class="chevron" />
      </button>
      <section id={panelId} class="filter-panel" aria-label={t('taskFilter')} inert={!expanded()}>
        <div>
          <div class="segments" role="tablist" aria-label={t('scope')}>
            <For each={SCOPES}>
              {(scope) => (
                <button
                  type="button"
                  role="tab"
                  aria-selected={props.taskFilter === scope}
                  onClick={() => props.onSetTaskFilter(scope)}
                >
                  {t(scope)}
                </button>
              )}
            </For>
          </div>
          {/* biome-ignore lint/a11y/useSemanticElements: a fieldset takes no part in the grid */}
          <div class="segments" role="group" aria-label={t('status')}>
            <For each={TASK_STATUS_FILTER_OPTIONS}>
              {(status) => (
                <button
                  type="button"
                  aria-pressed={props.taskStatusFilter === status}
                  onClick={() => props.onSetTaskStatusFilter(status)}
                >
                  {formatTaskStatusFilter(status)}
                </button>
              )}
            </For>
          </div>
          <ListSearch
            label={t('searchTasks')}
            refreshLabel={t('refreshTasks')}
            value={props.searchQuery}
            loading={props.loading}
            onSearch={props.onSearchTasks}
            onRefresh={props.onRefreshTasks}
          />
        </div>
      </section>
    </div>
  )
}
