import { isRecord } from '@quillmere/domain/checks'
import { ofTask } from '../lib/task-map.ts'

/** Data about tasks, by task ID. */
export type TaskRecords<T> = Readonly<Record<string, T>>

/** Records that this version cannot parse, because a newer version has written them to the same data folder. They
 * are never shown, but stay in the file, so that the newer version finds them again. */
const foreign = new WeakSet<object>()

export const isForeign = (record: object): boolean => foreign.has(record)

/** Parses the content of a file with data about tasks. An entry whose key differs from the task ID in its data is
 * left out. */
export function parseTaskRecords<T extends { taskId: string }>(
  stored: Record<string, unknown>,
  parse: (value: unknown) => T | undefined,
): TaskRecords<T> {
  const records = Object.entries(stored).flatMap(([taskId, value]) => {
    if (!isRecord(value) || value.taskId !== taskId) return []
    const known = parse(value)
    if (!known) foreign.add(value)
    return [[taskId, known ?? (value as unknown as T)] as const]
  })
  return Object.fromEntries(records)
}

export function knownOfTask<T extends object>(records: TaskRecords<T>, taskId: string): T | undefined {
  const record = ofTask(records, taskId)
  return record && !isForeign(record) ? record : undefined
}

export const knownRecords = <T extends object>(records: TaskRecords<T>): TaskRecords<T> =>
  Object.fromEntries(Object.entries(records).filter(([, record]) => !isForeign(record)))
