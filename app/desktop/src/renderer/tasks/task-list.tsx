import type { Task } from '@quillmere/domain/cloud-records'
import { createEffect, createMemo, createSignal, For, on, onCleanup, onMount, Show, untrack } from 'solid-js'
import { t } from '../text/t.ts'
import { keepFocusInList, keepFocusThroughMoves } from '../ui/focus.ts'
import { fadeIn, moveFrom, wantsLessMotion } from '../ui/list-motion.ts'
import { LoadingCards, LoadMoreButton } from '../ui/list-states.tsx'
import { oneStop } from '../ui/one-stop.ts'
import { createVirtualRows } from '../ui/virtual-rows.ts'
import { buildTaskListItemViewModel, type TaskListContext } from './card-model.ts'
import {
  LOAD_MORE_ROW_KEY,
  TASK_LIST_APPENDING_CLASS,
  TASK_LIST_SCROLL_IDLE_MS,
  TASK_LIST_SCROLLING_CLASS,
  TASK_RELATIVE_TIME_REFRESH_MS,
  TASK_ROW_ESTIMATE_SIZE,
  TASK_ROW_GAP,
  TASK_ROW_OVERSCAN,
} from './list-layout.ts'
import { TaskCard } from './task-card.tsx'
import type { TaskCardActions } from './task-menu.tsx'
import './task-list.css'

export interface TaskListProps extends TaskListContext, TaskCardActions {
  /** Names what is listed. Another list begins at its top. */
  listKey: string
  tasks: readonly Task[]
  loading: boolean
  loadingMore: boolean
  hasMore: boolean
  /** Of the search before. */
  outdated: boolean
  /** Empty for none. */
  taskError: string
  /** Ends when the next page is in the list. */
  onLoadMoreTasks: () => Promise<void>
}

const COPIED_MS = 1200

type TaskVirtualListProps = TaskListProps & { showTopActions: boolean }

/** The cards of a workflow's tasks. Only those in view and a few around them exist, so that thousands scroll as
 * well as ten. */
export function TaskVirtualList(props: TaskVirtualListProps) {
  let list!: HTMLDivElement
  const now = createClock()
  const [copiedBranchTaskId, copyBranch] = createBranchCopy()
  const [scrolling, markScrolling] = createScrollingMark()
  const [appending, setAppending] = createSignal(false)

  const tasks = createMemo(() => new Map(props.tasks.map((task) => [task.id, task])))
  const keys = createMemo(() => [...tasks().keys(), ...(props.hasMore ? [LOAD_MORE_ROW_KEY] : [])])
  const rows = createVirtualRows({
    keys,
    scroller: () => list,
    estimate: TASK_ROW_ESTIMATE_SIZE,
    gap: TASK_ROW_GAP,
    overscan: TASK_ROW_OVERSCAN,
  })

  const focusCard = (taskId: string) =>
    list.querySelector<HTMLElement>(`[data-motion-id="task-${CSS.escape(taskId)}"]`)?.focus()
  keepFocusThroughMoves(rows.shown)
  keepFocusInList(keys, focusCard)
  onMount(() => {
    oneStop(list, '.card, .load-more')
    // Back from another page, or from the collapsed column: where the user was.
    if (tasks().has(props.activeTaskId)) rows.reveal(props.activeTaskId)
  })
  createEffect(
    on(
      () => props.listKey,
      () => {
        list.scrollTop = 0
      },
      { defer: true },
    ),
  )

  async function loadMore(): Promise<void> {
    const count = props.tasks.length
    const byKeyboard = document.activeElement?.matches('.load-more:focus-visible')
    setAppending(true)
    try {
      await props.onLoadMoreTasks()
    } finally {
      setAppending(false)
    }
    const next = props.tasks[count]
    if (byKeyboard && next) focusCard(next.id)
  }

  const isStill = () => !scrolling() && !appending() && !wantsLessMotion()
  /** A row glides when the order of the list has changed, not when a row above it has grown. */
  function followPlace(row: HTMLElement, key: string): void {
    let order = untrack(keys)
    createEffect(
      on(
        () => rows.startOf(key),
        (start, before) => {
          const hasMoved = before !== undefined && order !== keys()
          order = keys()
          if (hasMoved && isStill()) moveFrom(row, 0, before - start)
        },
      ),
    )
    onMount(() => isStill() && fadeIn(row))
  }

  return (
    <div
      ref={list}
      class="card-list task-list"
      classList={{
        [TASK_LIST_SCROLLING_CLASS]: scrolling(),
        [TASK_LIST_APPENDING_CLASS]: appending(),
      }}
      aria-busy={props.outdated}
      on:scroll={() => {
        markScrolling()
        rows.readView()
      }}
    >
      <div class="task-rows" style={{ height: `${rows.totalSize()}px` }}>
        <For each={rows.shown()}>
          {(key) => (
            <div
              ref={(row) => followPlace(row, key)}
              class="task-row"
              style={{ translate: `0 ${rows.startOf(key)}px` }}
              onFocusIn={() => rows.hold(key)}
              onFocusOut={({ currentTarget, relatedTarget }) => {
                // A row that moves loses the focus for a moment, to nobody.
                if (relatedTarget instanceof Node && !currentTarget.contains(relatedTarget)) rows.hold('')
              }}
            >
              <div ref={(content) => rows.measure(content, key)}>
                <Show
                  when={key !== LOAD_MORE_ROW_KEY}
                  fallback={<LoadMoreButton loading={props.loadingMore} onLoadMore={() => void loadMore()} />}
                >
                  <ListedTask
                    task={tasks().get(key)!}
                    list={props}
                    now={now()}
                    copiedBranchTaskId={copiedBranchTaskId()}
                    onCopyBranch={copyBranch}
                  />
                </Show>
              </div>
            </div>
          )}
        </For>
      </div>
      <Show when={!keys().length}>
        <Show
          when={props.loading}
          fallback={
            <Show when={!props.taskError}>
              <p class="list-empty">{t('noTasks')}</p>
            </Show>
          }
        >
          <LoadingCards />
        </Show>
      </Show>
    </div>
  )
}

interface ListedTaskProps {
  task: Task
  list: TaskVirtualListProps
  now: number
  copiedBranchTaskId: string
  onCopyBranch: (task: Task) => void
}

function ListedTask(props: ListedTaskProps) {
  const item = createMemo(() => buildTaskListItemViewModel(props.task, props.list, props.copiedBranchTaskId))
  return (
    <TaskCard
      item={item()}
      now={props.now}
      showTopActions={props.list.showTopActions}
      actions={props.list}
      onCopyBranch={() => props.onCopyBranch(props.task)}
    />
  )
}

/** One for all cards: ages change by the minute. */
function createClock() {
  const [now, setNow] = createSignal(Date.now())
  const timer = setInterval(() => setNow(Date.now()), TASK_RELATIVE_TIME_REFRESH_MS)
  onCleanup(() => clearInterval(timer))
  return now
}

/** On while the list moves, and a moment longer. */
function createScrollingMark() {
  const [scrolling, setScrolling] = createSignal(false)
  let timer: ReturnType<typeof setTimeout> | undefined
  onCleanup(() => clearTimeout(timer))
  const mark = () => {
    setScrolling(true)
    clearTimeout(timer)
    timer = setTimeout(() => setScrolling(false), TASK_LIST_SCROLL_IDLE_MS)
  }
  return [scrolling, mark] as const
}

/** Copies the branch name of a task, and tells for a moment whose was copied. */
function createBranchCopy() {
  const [copiedTaskId, setCopiedTaskId] = createSignal('')
  let timer: ReturnType<typeof setTimeout> | undefined
  onCleanup(() => clearTimeout(timer))
  const copy = async (task: Task) => {
    try {
      await navigator.clipboard.writeText(task.workingBranch)
      clearTimeout(timer)
      setCopiedTaskId(task.id)
      timer = setTimeout(() => setCopiedTaskId(''), COPIED_MS)
    } catch {
      setCopiedTaskId('')
    }
  }
  return [copiedTaskId, copy] as const
}
