import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { batch, createEffect, createMemo, createSignal, on, untrack } from 'solid-js'
import { getBridge } from '../../lib/bridge.ts'
import { messageOf } from '../../lib/log.ts'
import {
  buildVisibleFileRows,
  type FileDirectories,
  type FileDirectoryState,
  rootSummary,
} from './file-rows.ts'

const PAGE_SIZE = 500
const unread: FileDirectoryState = { entries: [], loaded: false, loading: false }

/** The directories of a worktree, each read when it is opened, page by page. */
export function createFileTree(binding: () => TaskWorkspaceBinding | undefined) {
  const [directories, setDirectories] = createSignal<FileDirectories>(new Map())
  const [expanded, setExpanded] = createSignal<ReadonlySet<string>>(new Set())
  const stateOf = (path: string) => untrack(directories).get(path)
  const store = (path: string, state: FileDirectoryState) =>
    setDirectories((all) => new Map(all).set(path, state))

  /** Reads again what is shown, or one page more. */
  async function load(path: string, more = false): Promise<void> {
    const taskBinding = untrack(binding)
    if (!taskBinding) return
    const before = stateOf(path) ?? unread
    // Who has asked for more gets it, also when all is read again meanwhile.
    const wanted = Math.max(before.wanted ?? 0, before.entries.length + (more ? PAGE_SIZE : 0))
    // What is shown stays until the answer is here.
    const started: FileDirectoryState = { ...before, wanted, loading: true, error: undefined }
    store(path, started)
    // Who asks for more while all is being read again must not wait for it, nor be forgotten.
    let read = more && !before.loading ? before : unread
    do {
      const cursor = read.nextCursor ?? read.entries.length
      const answer = await list({ taskBinding, directoryPath: path, cursor, limit: PAGE_SIZE })
      // Another worktree, or a newer request for this directory.
      if (stateOf(path) !== started) return
      if (!answer.ok) return void store(path, { ...read, error: answer.error || CANNOT_LIST })
      const { entries, nextCursor, totalEntries } = answer
      read = {
        entries: [...read.entries, ...entries],
        loaded: true,
        loading: false,
        nextCursor,
        totalEntries,
      }
    } while (read.nextCursor && read.entries.length < wanted)
    store(path, read)
  }

  const key = createMemo(() => {
    const shown = binding()
    return shown && `${shown.taskId}:${shown.worktreePath || shown.repoPath}`
  })
  createEffect(
    on(key, () => {
      batch(() => {
        setDirectories(new Map())
        setExpanded(new Set<string>())
      })
      void load('')
    }),
  )

  return {
    rows: createMemo(() => buildVisibleFileRows(directories(), expanded())),
    isExpanded: (path: string) => expanded().has(path),
    isLoading: () => [...directories().values()].some(({ loading }) => loading),
    summary: () => rootSummary(directories().get('')),
    /** What was read of a closed directory is kept. */
    toggle(path: string): void {
      const open = new Set(untrack(expanded))
      if (!open.delete(path)) {
        open.add(path)
        const state = stateOf(path)
        if (!state?.loaded && !state?.loading) void load(path)
      }
      setExpanded(open)
    },
    loadMore: (path: string) => void load(path, true),
    /** Reads again what is open. */
    refresh(): void {
      for (const path of ['', ...untrack(expanded)]) void load(path)
    },
  }
}

const CANNOT_LIST = 'Unable to list files.'

type ListRequest = Parameters<NonNullable<ReturnType<typeof getBridge>>['workspace']['listFiles']>[0]

/** A failure is an answer too. */
async function list(request: ListRequest) {
  const failed = (error: string) => ({ ok: false as const, error })
  try {
    return (await getBridge()?.workspace.listFiles(request)) ?? failed('Files API is not available.')
  } catch (error) {
    return failed(messageOf(error))
  }
}
