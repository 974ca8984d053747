import type { TaskScope } from '@quillmere/domain/cloud-records'
import { For } from 'solid-js'
import { t } from '../text/t.ts'
import { FoldedFilters } from '../ui/folded-filters.tsx'
import { ListSearch } from '../ui/list-search.tsx'
import { formatTaskStatusFilter, TASK_STATUS_FILTER_OPTIONS } from './labels.ts'
import type { TaskStatusFilter } from './rules.ts'
import '../ui/segments.css'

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

/** Which tasks the list shows. */
export function TaskFilters(props: TaskFilterProps) {
  const activeFilterCount = () =>
    Number(props.taskFilter !== 'mine') +
    Number(props.taskStatusFilter !== 'all') +
    Number(Boolean(props.searchQuery.trim()))
  return (
    <FoldedFilters label={t('filter')} panelLabel={t('taskFilter')} activeCount={activeFilterCount()}>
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
    </FoldedFilters>
  )
}
