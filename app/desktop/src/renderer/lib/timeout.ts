export const sleep = (ms: number) => new Promise<void>((wake) => setTimeout(wake, ms))

/** Rejects if the promise takes too long. The operation behind the promise is not cancelled. */
export function withTimeout<T>(pending: Promise<T>, timeoutMs: number, message: string): Promise<T> {
  let timer: ReturnType<typeof setTimeout>
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message)), timeoutMs)
  })
  return Promise.race([pending, timeout]).finally(() => clearTimeout(timer))
}
