import { expect, test, vi } from 'vitest'
import { useCloud } from '../../lib/testing/signed-in.ts'
import type { SavedPicture } from '../../workspace/composer/save-picture.ts'
import { openWork, seedTasks } from './testing/open-work.ts'

const kit = useCloud()
const picture = (id: string): SavedPicture => ({
  attachment: { id, kind: 'image', mimeType: 'image/png', name: id, localPath: `/${id}.png`, sizeBytes: 1 },
})

test('a text waits for its pictures in the task that it was written for, and comes back when one is refused', async () => {
  const ada = kit.person()
  const tasks = await seedTasks(ada, 'one', 'two')
  const [one, two] = tasks.map(({ id }) => id) as [string, string]
  const { page, road, selection, turn, idle } = await openWork(kit, ada, tasks)
  selection.selectTask(one)
  const { composer } = page
  const send = (text: string, latePictures?: Promise<SavedPicture[]>) => {
    composer.setComposerDraft(one, text)
    road.sendComposerPrompt({ composerText: text, latePictures })
  }
  let save = (_: SavedPicture[]) => {}
  const late = () =>
    new Promise<SavedPicture[]>((done) => {
      save = done
    })

  send('Look', late())
  expect(composer.composerText()).toBe('')
  send('And then?')
  selection.selectTask(two)
  save([picture('cat')])
  const first = await turn(1)
  expect([first.request.id, first.request.prompt]).toEqual([one, expect.stringContaining('/cat.png')])
  first.end({ finalMessage: 'A cat' })
  const second = await turn(2)
  expect(second.request.prompt).toBe('And then?')
  second.end({ finalMessage: 'Nothing' })
  await idle(one)

  selection.selectTask(one)
  send('Look here', late())
  composer.setComposerDraft(one, 'More')
  selection.selectTask(two)
  save([picture('dog'), { error: 'Too large.' }])
  selection.selectTask(one)
  await vi.waitUntil(() => composer.composerText() !== 'More')
  const written = () => [composer.composerText(), composer.composerAttachments().map(({ id }) => id)]
  expect([...written(), composer.composerAttachmentError()]).toEqual([
    'Look here\nMore',
    ['dog'],
    'Too large.',
  ])

  // It waits for its user, too.
  for (const session of [null, ada]) page.session.setAuthSession(session)
  await vi.waitUntil(() => page.tasks.items().length === 2)
  selection.selectTask(one)
  expect(written()).toEqual(['Look here\nMore', ['dog']])
})
