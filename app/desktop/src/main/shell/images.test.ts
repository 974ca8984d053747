import { readFileSync, statSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import type { Caller } from '../../bridge/contract.ts'
import type { DesktopHost } from '../../host/desktop-host.ts'
import { ensureQuillmereBasePaths, quillmereAttachmentsPath, quillmereGeneratedImagesPath } from './home.ts'
import { normalizeAttachmentName } from './image-input.ts'
import { pickImage, readImageDataUrl, saveImage, saveImageAs } from './images.ts'
import { useThrowAwayHome } from './testing/home.ts'

const home = useThrowAwayHome()
beforeEach(ensureQuillmereBasePaths)

const caller: Caller = { push() {} }
const dataUrl = 'data:image/jpg;base64,AAECAw=='
const input = { userId: ' u/1 ', taskId: 't1', dataUrl, mimeType: 'x', name: ' a/b ' }

test('an image is stored for its owner only and read back', async () => {
  const answer = await saveImage({ ...input, width: 12.6, height: -3 })
  if (!answer.ok) throw new Error(answer.error)
  const { attachment } = answer
  expect(attachment).toMatchObject({
    mimeType: 'image/jpeg',
    name: 'a-b.jpg',
    width: 13,
    height: 0,
    sizeBytes: 4,
  })
  const folder = join(quillmereAttachmentsPath(), 'users', 'u_1', 'tasks', 't1')
  expect(attachment.localPath).toBe(join(folder, `${attachment.id}.jpg`))
  expect(attachment.id).toMatch(/^att_[0-9a-f]{32}$/)
  if (process.platform !== 'win32') expect(statSync(attachment.localPath).mode & 0o777).toBe(0o600)
  expect(await readImageDataUrl(attachment.localPath)).toBe('data:image/jpeg;base64,AAECAw==')
})

const unsupported = 'Only pasted PNG, JPEG, or WebP images are supported.'
const bytes = (count: number) => `data:image/png;base64,${Buffer.alloc(count).toString('base64')}`
test.each([
  ['a list', [input], 'Invalid image attachment input.'],
  ['another type', { ...input, dataUrl: 'data:image/gif;base64,AA==' }, unsupported],
  ['a line break', { ...input, dataUrl: `${dataUrl}\n` }, unsupported],
  ['no user', { ...input, userId: ' ' }, unsupported],
  [
    '8 MB and a byte',
    { ...input, dataUrl: bytes(8388609) },
    'Image is too large. The current limit is 8 MB.',
  ],
])('%s is refused', async (_, wrong, error) => {
  expect(await saveImage(wrong)).toEqual({ ok: false, error })
})

test('the limits themselves are allowed', async () => {
  expect(await saveImage({ ...input, dataUrl: bytes(8388608) })).toMatchObject({ ok: true })
})

test('names are fit for a file dialog', () => {
  expect(normalizeAttachmentName('  ', 'png')).toMatch(/^image-\d+\.png$/)
  expect(normalizeAttachmentName('a<:>b.gif', 'png')).toBe('a-b.gif')
})

test('only images of the two folders can be read', async () => {
  const outside = join(home.path, 'private.png')
  writeFileSync(outside, 'x')
  writeFileSync(join(quillmereGeneratedImagesPath(), 'a.txt'), 'x')
  for (const path of [
    outside,
    join(quillmereAttachmentsPath(), '..', '..', 'private.png'),
    `${quillmereAttachmentsPath()}/../../private.png`,
    join(quillmereGeneratedImagesPath(), 'a.txt'),
    `${quillmereAttachmentsPath()}-old/a.png`,
    null,
  ])
    expect(await readImageDataUrl(path)).toBeNull()
})

const choosing = (path: string | null) =>
  ({
    chooseFile: async () => path,
    chooseSaveTarget: async () => path,
    imageSize: async () => null,
  }) as unknown as DesktopHost

test('picking an image looks at its kind and size before its content', async () => {
  const path = join(home.path, 'big.PNG')
  writeFileSync(path, '')
  truncateSync(path, 4194304)
  expect(await pickImage(choosing(path), caller)).toMatchObject({
    ok: true,
    image: { name: 'big.PNG', mimeType: 'image/png', sizeBytes: 4194304 },
  })
  // Make the file larger than any buffer. If the code tried to read it, the error message would be another one.
  truncateSync(path, 2 ** 42)
  expect(await pickImage(choosing(path), caller)).toEqual({
    ok: false,
    error: 'Image is too large. Please choose an image smaller than 4 MB.',
  })
  expect(await pickImage(choosing('/x/a.gif'), caller)).toMatchObject({
    error: 'Only PNG, JPEG, or WebP images are supported.',
  })
  expect(await pickImage(choosing(null), caller)).toEqual({ ok: false, cancelled: true })
  expect(await pickImage(choosing('/none/a.png'), caller)).toMatchObject({ ok: false, error: /ENOENT/ })
})

test('an image can be saved elsewhere and onto itself', async () => {
  const source = join(quillmereGeneratedImagesPath(), 'a.png')
  const target = join(home.path, 'copy.png')
  writeFileSync(source, 'image')
  const link = join(home.path, 'link.png')
  symlinkSync(source, link)
  expect(await saveImageAs(choosing(target), caller, source)).toBe(true)
  expect(readFileSync(target, 'utf8')).toBe('image')
  for (const self of [source, link]) expect(await saveImageAs(choosing(self), caller, source)).toBe(true)
  expect(readFileSync(source, 'utf8')).toBe('image')
  expect(await saveImageAs(choosing(join(home.path, 'no', 'a.png')), caller, source)).toBe(false)

  // The user types names without an extension. "copy.png" exists already, so the dialog must open a second time.
  const typed = [join(home.path, 'copy'), join(home.path, 'v1.2')]
  const host = { chooseSaveTarget: async () => typed.shift() } as unknown as DesktopHost
  writeFileSync(target, 'before')
  expect(await saveImageAs(host, caller, source)).toBe(true)
  expect([target, `${join(home.path, 'v1.2')}.png`].map((path) => readFileSync(path, 'utf8'))).toEqual([
    'before',
    'image',
  ])
})
