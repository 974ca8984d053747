import type { ApiPage } from '@quillmere/domain/cloud-records'
import { apiJson, isNotFoundError } from './client.ts'

/** Shared code of the calls for projects, workflows, tasks and todos. The service returns `null` for fields without a
 * value. These fields are removed here, so that other code has to check only for `undefined`. */

type Method = 'GET' | 'POST' | 'PATCH' | 'DELETE'

/** Sends a request of a signed-in user. */
export const callApi = <Answer>(
  token: string,
  method: Method,
  path: string,
  body?: unknown,
): Promise<Answer | undefined> =>
  apiJson<Answer>(path, {
    method,
    headers: authHeaders(token),
    ...(body !== undefined && { body: JSON.stringify(body) }),
  })

/** Deletes or leaves a record. Succeeds if the record is already gone, because another machine may have been faster. */
export async function endRecord(token: string, method: 'POST' | 'DELETE', path: string): Promise<void> {
  await callApi(token, method, path).catch((error) => {
    if (!isNotFoundError(error)) throw error
  })
}

const authHeaders = (token: string) => ({ authorization: `Bearer ${token}` })

/** Builds a path from literal parts and ids. Each id stays a single path segment. */
export const apiPath = (parts: TemplateStringsArray, ...ids: string[]): string =>
  String.raw({ raw: parts }, ...ids.map(encodeSegment))

/** Browsers resolve "." and ".." even if they are encoded. Encoded twice, they are ids that do not exist. */
const encodeSegment = (id: string) =>
  id === '.' || id === '..' ? id.replaceAll('.', '%252E') : encodeURIComponent(id)

/** Returns the query string for the parameters that have a value, in the given order. */
export function apiQuery(parameters: Record<string, string | number | undefined>): string {
  const given = Object.entries(parameters).filter(([, value]) => value !== undefined && value !== '')
  return `?${given.map(([name, value]) => `${name}=${encodeURIComponent(value as string)}`).join('&')}`
}

/** Returns the record from a response. Throws if the record is missing. */
export function neededRecord<T extends object>(value: T | null | undefined, name: string): T {
  if (!value || typeof value !== 'object') throw new Error(`The service answered without the ${name}.`)
  return withoutNulls(value)
}

export function recordPage<T extends object>(answer: Partial<ApiPage<T>> | undefined): ApiPage<T> {
  return {
    ...answer,
    items: (answer?.items ?? []).map(withoutNulls),
    nextCursor: answer?.nextCursor || null,
  }
}

function withoutNulls<T>(value: T): T {
  if (Array.isArray(value)) return value.filter((item) => item !== null).map(withoutNulls) as T
  if (typeof value !== 'object' || value === null) return value
  const given = Object.entries(value).filter(([, field]) => field !== null)
  return Object.fromEntries(given.map(([name, field]) => [name, withoutNulls(field)])) as T
}
