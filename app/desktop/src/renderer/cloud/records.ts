import type { ApiPage } from '@quillmere/domain/cloud-records'
import { apiJson, isNotFoundError } from './client.ts'

/** What the calls about projects, workflows, tasks and todos have in common. The service answers fields without
 * a value as null; they are left out here, so that nobody after this has to ask for both. */

type Method = 'GET' | 'POST' | 'PATCH' | 'DELETE'

/** A call of a signed-in user. */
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

/** Where another machine was quicker, the record is as gone as the user wants it. */
export async function endRecord(token: string, method: 'POST' | 'DELETE', path: string): Promise<void> {
  await callApi(token, method, path).catch((error) => {
    if (!isNotFoundError(error)) throw error
  })
}

const authHeaders = (token: string) => ({ authorization: `Bearer ${token}` })

/** Makes a path of literal parts and ids; an id always stays one segment. */
export const apiPath = (parts: TemplateStringsArray, ...ids: string[]): string =>
  String.raw({ raw: parts }, ...ids.map(encodeSegment))

/** Browsers resolve "." and ".." even when they are encoded. Encoded twice, they are ids that nobody knows. */
const encodeSegment = (id: string) =>
  id === '.' || id === '..' ? id.replaceAll('.', '%252E') : encodeURIComponent(id)

/** The parameters that have a value, in the order given. */
export function apiQuery(parameters: Record<string, string | number | undefined>): string {
  const given = Object.entries(parameters).filter(([, value]) => value !== undefined && value !== '')
  return `?${given.map(([name, value]) => `${name}=${encodeURIComponent(value as string)}`).join('&')}`
}

/** A record that the answer must have: without it the call has failed. */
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
