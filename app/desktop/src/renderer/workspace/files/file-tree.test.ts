import type { TaskFilesRequest, WorkspaceFileListing } from '@quillmere/domain/workspace-records'
import { createRoot, createSignal } from 'solid-js'
import { expect, onTestFinished, test } from 'vitest'
import { bindingOf } from '../../conversation/testing/binding.ts'
import { installMemoryBridge } from '../../lib/testing/memory-bridge.ts'
import { createFileTree } from './file-tree.ts'

/** Opens a file tree. The test decides when each of its requests gets a response. */
function openTree() {
  const { bridge } = installMemoryBridge()
  const asked: {
    request: TaskFilesRequest
    answer: (names: string[] | Error, nextCursor?: number) => void
  }[] = []
  const listFiles = (request: TaskFilesRequest) =>
    new Promise<WorkspaceFileListing>((resolve, reject) => {
      asked.push({
        request,
        answer(names, nextCursor) {
          if (names instanceof Error) return reject(names)
          const entries = names.map((name) => ({
            name,
            path: name,
            absolutePath: `/${name}`,
            type: 'file' as const,
          }))
          resolve({ ok: true, directoryPath: '', absolutePath: '/', entries, totalEntries: 2, nextCursor })
        },
      })
    })
  Object.assign(bridge, { workspace: { listFiles } })
  const [binding, setBinding] = createSignal(bindingOf('one', { worktreePath: '/one' }))
  const tree = createRoot((close) => {
    onTestFinished(close)
    return createFileTree(binding)
  })
  const next = async (...answer: Parameters<(typeof asked)[0]['answer']>) => {
    const { request, answer: give } = asked.shift()!
    give(...answer)
    await new Promise((done) => setTimeout(done))
    return request
  }
  const rows = () => tree.rows().map((row) => (row.kind === 'entry' ? row.entry.name : row.label))
  return { tree, setBinding, next, rows }
}

test('a page that could not be read is asked for again, and what is there stays', async () => {
  const { tree, next, rows } = openTree()
  await next(['a'], 1)
  expect(rows()).toEqual(['a', 'Load more (1/2)'])
  tree.loadMore('')
  await next(new Error('Gone.'))
  expect(rows()).toEqual(['a', 'Gone.'])
  tree.loadMore('')
  expect(await next(['b'])).toMatchObject({ cursor: 1 })
  expect(rows()).toEqual(['a', 'b'])
})

test('the files of a worktree that is no longer shown come too late', async () => {
  const { setBinding, next, rows } = openTree()
  setBinding(bindingOf('two', { worktreePath: '/two' }))
  await next(['of one'])
  expect(rows()).toEqual(['Loading files...'])
  await next(['of two'])
  expect(rows()).toEqual(['of two'])
})

test.each([
  ['while all is read again', ['refresh', 'loadMore']],
  ['just before', ['loadMore', 'refresh']],
] as const)('whoever asks for more %s gets it, and a refresh keeps what was shown', async (_, calls) => {
  const { tree, next, rows } = openTree()
  await next(['a'], 1)
  for (const call of calls) tree[call]('')
  await next(['too late'])
  await next(['a'], 1)
  await next(['b'])
  expect(rows()).toEqual(['a', 'b'])
  tree.refresh()
  await next(['a'], 1)
  await next(['b'])
  expect(rows()).toEqual(['a', 'b'])
})
