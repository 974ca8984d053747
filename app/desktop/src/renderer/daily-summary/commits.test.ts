import { expect, test } from 'vitest'
import { commitTypeBucket, normalizeCommitTitle } from './commit-digest.ts'
import { createCommitProgressItems } from './commit-progress.ts'
import { areaLabelFromPath, moduleLabelFromPath } from './path-labels.ts'
import { commit, day } from './testing/work.ts'

test.each([
  ['[Feat] add login', 'feature', 'add login'],
  ['feature-flag cleanup', 'feature', 'feature-flag cleanup'],
  ['debug logging', 'bugfix', 'debug logging'],
  ['prefix cleanup', 'other', 'prefix cleanup'],
  ['perform cache warmup', 'improvement', 'perform cache warmup'],
  ['[优化] 启动速度\n\nMore', 'improvement', '[优化] 启动速度'],
  ['[修复]', 'bugfix', '代码变更'],
])('the commit "%s" is a %s', (subject, type, title) => {
  expect([commitTypeBucket(subject), normalizeCommitTitle(subject)]).toEqual([type, title])
})

test.each([
  ['app\\desktop\\src\\main\\window', '桌面端主进程', '桌面端主进程'],
  ['app/desktop/package.json', 'app/desktop', '桌面端'],
  ['packages/ui/a.ts', 'packages/ui', '共享包 ui'],
  ['packages', 'packages', 'packages'],
  ['docs/guide/setup.md', 'docs/guide', '文档'],
  ['web/vite.config.mts', 'web/vite.config.mts', '工程配置'],
  ['README.md', 'README.md', 'README.md'],
  ['', '通用模块', '通用变更'],
])('a change of "%s" lies in %s, for the model in %s', (path, module, area) => {
  expect([moduleLabelFromPath(path), areaLabelFromPath(path)]).toEqual([module, area])
})

test("an author's commits in one area are one piece of work", () => {
  const files = [{ path: 'server/b.ts', added: 9, deleted: 0 }]
  const items = createCommitProgressItems([
    commit({ subject: 'Add  login\n\nWith a code' }),
    commit({ authorEmail: ' BOB@example.com ', subject: ' ', committedAt: day(7), files }),
    commit({ files: [], subject: '', authorName: '' }),
  ])
  expect(items.map(({ summary }) => summary)).toEqual([
    'Bob 在服务端集中推进：Add login With a code。',
    '项目成员 在通用变更集中推进：推进代码变更。',
  ])
  expect(items[0]).toMatchObject({
    commitCount: 2,
    keyFiles: ['server/b.ts', 'server/a.ts'],
    changeSize: { files: 2, added: 6, deleted: 2 },
  })
})
