import { type Accessor, createSignal } from 'solid-js'

export interface TaskMap<T> {
  all: Accessor<Readonly<Record<string, T>>>
  get(taskId: string): T | undefined
  set(taskId: string, value: T): void
  delete(taskId: string): void
  /** Replaces a task's value with the result of `change`. If the result is `undefined`, the task's entry is removed. */
  update(taskId: string, change: (current: T | undefined) => T | undefined): void
  clear(): void
}

/** Creates a reactive map with one value for each task. Each change creates a new object. Setting the same value
 * again changes nothing. */
export function createTaskMap<T>(): TaskMap<T> {
  const [all, setAll] = createSignal<Readonly<Record<string, T>>>({})
  const withTask = (map: Readonly<Record<string, T>>, taskId: string, value: T) =>
    ofTask(map, taskId) === value ? map : { ...map, [taskId]: value }
  return {
    all,
    get: (taskId) => ofTask(all(), taskId),
    set: (taskId, value) => setAll((map) => withTask(map, taskId, value)),
    delete: (taskId) => setAll((map) => withoutTask(map, taskId)),
    update: (taskId, change) =>
      setAll((map) => {
        const next = change(ofTask(map, taskId))
        return next === undefined ? withoutTask(map, taskId) : withTask(map, taskId, next)
      }),
    clear: () => setAll((map) => (Object.keys(map).length ? {} : map)),
  }
}

export const ofTask = <T>(map: Readonly<Record<string, T>>, taskId: string): T | undefined =>
  Object.hasOwn(map, taskId) ? map[taskId] : undefined

/** Returns a map without the task, or the same map if the task is not in it. */
export function withoutTask<T>(
  map: Readonly<Record<string, T>>,
  taskId: string,
): Readonly<Record<string, T>> {
  if (!Object.hasOwn(map, taskId)) return map
  const { [taskId]: _, ...others } = map
  return others
}
