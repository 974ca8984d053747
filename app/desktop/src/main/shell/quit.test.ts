import { expect, test } from 'vitest'
import { endOnQuit, runQuitHooks } from './quit.ts'

test('work ends politely at once, by force after two seconds, and not at all when it is done', async () => {
  const seen: string[] = []
  const add = (name: string, end: () => Promise<void>) =>
    endOnQuit({
      end: () => {
        seen.push(`end ${name}`)
        return end()
      },
      force: () => {
        seen.push(`force ${name}`)
        throw new Error('gone')
      },
    })
  add('quick', async () => {
    // While an agent ends, it may start another child process. That has to end, too.
    add('late', async () => {})
  })
  add('failing', () => Promise.reject(new Error('no')))
  add('stuck', () => new Promise(() => {}))
  add('done', async () => {})()
  await runQuitHooks()
  expect(seen).toEqual(['end quick', 'end late', 'end failing', 'end stuck', 'force failing', 'force stuck'])
})
