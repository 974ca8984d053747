export const sleep = (ms: number) => new Promise<void>((wake) => setTimeout(wake, ms))

/** Rejects with `message` if the promise has not settled in time. The operation behind the promise goes on. */
export function withTimeout<T>(pending: Promise<T>, timeoutMs: number, message: string): Promise<T> {
  let timer: ReturnType<typeof setTimeout>
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message)), timeoutMs)
  })
  return Promise.race([pending, timeout]).finally(() => clearTimeout(timer))
}
