import { isRecord } from '@quillmere/domain/checks'
import { ofTask } from '../lib/task-map.ts'

/** By task id. */
export type TaskRecords<T> = Readonly<Record<string, T>>

/** Records that this version cannot parse. A newer version that shares the home folder may have written them, so they
 * stay in the file but are never shown. */
const foreign = new WeakSet<object>()

export const isForeign = (record: object): boolean => foreign.has(record)

/** Parses the records of a stored file. Skips a record that is stored under another task's id. */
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
