import type { Task } from '@quillmere/domain/cloud-records'
import { createSignal } from 'solid-js'
import { createStore } from 'solid-js/store'
import { render } from 'solid-js/web'
import { createPanelLayout } from '../../shell/panel-layout.ts'
import { setLanguage } from '../../text/t.ts'
import { TaskColumn, type TaskColumnProps } from '../task-column.tsx'
import '../../ui/base.css'

const DAY_MS = 86_400_000

const makeTask = (number: number, changes: Partial<Task> = {}): Task => ({
  id: `task-${number}`,
  projectId: 'project',
  workflowId: 'workflow',
  displayNo: number,
  // Every third title takes two lines.
  title: number % 3 ? `Task ${number}` : `Task ${number} ${'with a title that goes on '.repeat(3)}`,
  description: '',
  status: 'active',
  owner: 'Ada Lovelace',
  ownerUserId: 'ada',
  ownerEmail: 'ada@example.com',
  sourceBranch: 'origin/main',
  workingBranch: `task/${number}`,
  isTop: false,
  canEdit: true,
  createdAt: new Date(Date.now() - number * DAY_MS).toISOString(),
  updatedAt: '',
  ...changes,
})

/** What a script in the browser sets and reads. */
const calls: unknown[][] = []
const [tasks, setTasks] = createSignal<Task[]>([])
const [state, setState] = createStore<Partial<TaskColumnProps>>({
  listKey: 'list',
  activeTaskId: '',
  currentUserId: 'ada',
  taskFilter: 'mine',
  taskStatusFilter: 'all',
  searchQuery: '',
  loading: false,
  loadingMore: false,
  hasMore: false,
  taskError: '',
  taskAgentStatuses: {},
  pendingTaskPrompts: {},
  taskReviewNotices: {},
  taskGitInfo: {},
  taskWorkspaceBindings: {},
  canCreateTask: true,
  workflowRequired: false,
  openMenuTaskId: null,
})
const layout = createPanelLayout(1440)
let loadMore = async () => {}
const controls = {
  makeTask,
  tasks,
  setTasks,
  setState,
  setLanguage,
  layout,
  calls,
  onLoadMore(next: () => Promise<void>) {
    loadMore = next
  },
}
declare global {
  var taskPage: typeof controls
}
globalThis.taskPage = controls

const noted =
  (name: string) =>
  (...args: unknown[]) =>
    void calls.push([name, ...args.map((arg) => (arg as Task)?.id ?? arg)])

function Page() {
  return (
    <div style={{ display: 'grid', height: '100%', 'grid-template': 'minmax(0, 1fr) / 336px 1fr' }}>
      <TaskColumn
        {...(state as TaskColumnProps)}
        tasks={tasks()}
        layout={layout}
        workflowSelector={<div class="workflow-selector">Workflows</div>}
        onLoadMoreTasks={() => loadMore()}
        onToggleTaskMenu={(id) => setState('openMenuTaskId', (open) => (open === id ? null : id))}
        onSetTaskFilter={(scope) => setState('taskFilter', scope)}
        onSetTaskStatusFilter={(status) => setState('taskStatusFilter', status)}
        onSearchTasks={(text) => setState('searchQuery', text)}
        onSelectTask={(id) => setState('activeTaskId', id)}
        onRefreshTasks={noted('refresh')}
        onCloseTaskError={() => setState('taskError', '')}
        onCreateTask={noted('create')}
        onEditTask={noted('edit')}
        onReviewTask={noted('review')}
        onArchiveTask={noted('archive')}
        onFinishTask={noted('finish')}
        onRestoreTask={noted('restore')}
        onToggleTaskTop={noted('top')}
        onDestroyTask={noted('destroy')}
      />
    </div>
  )
}

render(Page, document.getElementById('root')!)
