/*
 * Checks how GeneratedImages turns Codex image results into local files, on two paths: capture
 * takes an item as it is reported, and collect searches the session file of a thread for the
 * images of one turn. Each test gets a new instance and Codex home from beforeEach, since the
 * instance remembers which images it has handed out. The tests feed capture with items from
 * completed, and collect with recordings that sessionFile puts in place.
 */
import { mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { GeneratedImages } from '../../app/desktop/src/main/agent/codex/images.ts'
import { quillmereGeneratedImagesPath } from '../../app/desktop/src/main/shell/home.ts'
import { makeFolder } from './session.ts'

const png = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
const threadId = 'thread-1'
let codexHome: string
let log: string[]
let images: GeneratedImages

beforeEach(() => {
  codexHome = join(makeFolder(), 'home')
  log = []
  mkdirSync(quillmereGeneratedImagesPath(), { recursive: true })
  // Not recursive, so codexHome must exist by now.
  mkdirSync(join(codexHome, 'generated_images'))
  images = new GeneratedImages({
    userId: 'ada',
    taskId: 'quick-message:1',
    codexHome,
    // Keeps the event name and the error text. Without an error, trim removes the space left at
    // the end.
    log: (_, event, details) => log.push(`${event} ${details.error ?? ''}`.trim()),
  })
})

/** Copies a recorded session file to the folder in which Codex stores such files. Returns the id of the recorded
 * turn. */
function sessionFile(recording: string, more = (_turnId: string): object[] => []): string {
  const text = readFileSync(join(import.meta.dirname, 'recordings', `${recording}.rollout.jsonl`), 'utf8')
  const folder = join(codexHome, 'sessions/2027/01/02')
  mkdirSync(folder, { recursive: true })
  // The first turn_id in the recording is taken as the recorded turn, and callers pass it on to
  // capture and collect.
  const turnId = text.match(/"turn_id":"([^"]+)"/)![1]!
  // These 400,000 characters of another turn keep the recorded turn away from the start of the
  // file.
  const before = { payload: { turn_id: 'turn-before', output: 'x'.repeat(400_000) } }
  // The recording names the image folder of the machine it was made on. The path is changed to the
  // folder of this run, so that saved paths in it lead to files a test can write.
  const recorded = text
    .trimEnd()
    .replaceAll('/home/dev/agent/generated-images', quillmereGeneratedImagesPath())
  // The file name ends with the thread id that the tests pass to collect. The empty last element
  // gives the final line its newline.
  writeFileSync(
    join(folder, `rollout-2027-01-02T00-00-00-${threadId}.jsonl`),
    [JSON.stringify(before), recorded, ...more(turnId).map((one) => JSON.stringify(one)), ''].join('\n'),
  )
  return turnId
}

/**
 * The given item is spread last, so a test can override the defaults, such as the status.
 */
const completed = (item: object, turnId = 'turn-1') => ({
  item: { type: 'imageGeneration', id: 'ig_1', status: 'completed', ...item },
  threadId,
  turnId,
})

test('an image that is reported and noted comes once, also in later turns', async () => {
  const turnId = sessionFile('session-image-generation')
  const [image, ...more] = await images.capture(completed({ result: png }, turnId), threadId, turnId)
  expect(more).toEqual([])
  expect(image).toMatchObject({ kind: 'image', mimeType: 'image/png', width: 1, height: 1, sizeBytes: 70 })
  // The colon of the task id quick-message:1 becomes an underscore in the folder name.
  expect(image!.localPath).toContain(join('users', 'ada', 'tasks', 'quick-message_1', 'codex-image-ig_1-'))
  expect(readFileSync(image!.localPath).toString('base64')).toBe(png)
  // The mask drops the file type bits. What remains must let only the owner read and write.
  expect(statSync(image!.localPath).mode & 0o777).toBe(0o600)
  expect(await images.collect(threadId, turnId)).toEqual([])
})

test.each(['session-image-generation', 'session-image-server'])('%s is read from the file', async (name) => {
  writeFileSync(join(quillmereGeneratedImagesPath(), 'dot.png'), Buffer.from(png, 'base64'))
  // After the image, the turn writes a lot of text and compacts the conversation. So the image is neither near the end
  // of the file nor in the compacted history.
  const turnId = sessionFile(name, (turn_id) => [
    { payload: { turn_id, output: 'x'.repeat(400_000) } },
    { type: 'compacted', payload: { replacement_history: [{ metadata: { turn_id: 'turn-before' } }] } },
  ])
  // Asking for another turn first shows two things: the images are matched by turn, and a search
  // that finds nothing does not use them up for the next call.
  expect(await images.collect(threadId, 'another-turn')).toEqual([])
  expect(await images.collect(threadId, turnId)).toHaveLength(1)
})

test('only files of the trusted folder are taken, through no link either', async () => {
  const secret = join(codexHome, 'secret.png')
  writeFileSync(secret, Buffer.from(png, 'base64'))
  const link = join(codexHome, 'generated_images', 'link.png')
  symlinkSync(secret, link)
  for (const savedPath of [secret, link, join(codexHome, 'generated_images', '..', 'secret.png')])
    expect(await images.capture(completed({ savedPath }), threadId, 'turn-1')).toEqual([])
  // The set folds the repeated refusals into one entry, and its equality also rules out any other
  // logged event.
  expect(new Set(log)).toEqual(
    new Set([
      'generated_image_event_save_failed Unable to save Codex generated image. savedPath: Generated image path is outside the trusted image directory.',
    ]),
  )
  // With image data beside the refused path, the data is used instead. The id ig_1 was refused in
  // the loop above, so a refusal does not mark an image as already taken.
  expect(
    await images.capture(completed({ savedPath: secret, result: png }), threadId, 'turn-1'),
  ).toHaveLength(1)
})

// In the first row the bytes are still the PNG, so the type declared in the URL decides, with
// image/jpg normalised to image/jpeg. A row with undefined expects an empty list.
test.each<[string, object, string | undefined]>([
  ['a data URL tells its type', { result: `data:image/jpg;base64,${png}` }, 'image/jpeg'],
  ['text is no image', { result: 'aGVsbG8=' }, undefined],
  ['an unfinished call has no image', { result: png, status: 'in_progress' }, undefined],
])('%s', async (_, item, mimeType) => {
  const found = await images.capture(completed(item), threadId, 'turn-1')
  expect(found.map((image) => image.mimeType)).toEqual(mimeType ? [mimeType] : [])
})
