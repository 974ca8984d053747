import { generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { expect, test } from 'vitest'
import { isNewer, isPrerelease, readFeedEntry } from './feed.ts'

test('versions follow each other by their numbers, prereleases come before the release', () => {
  const order = [
    '0.9.10',
    '0.10.0-2',
    '0.10.0-10',
    '0.10.0-beta',
    '0.10.0-beta.2',
    '0.10.0-beta.11',
    '0.10.0',
    '1.0.0',
  ]
  for (const [index, version] of order.entries())
    for (const [other, than] of order.entries()) expect(isNewer(version, than)).toBe(index > other)
  expect([isNewer('1.0.0+2', '1.0.0+1'), isNewer('next', '1.0.0')]).toEqual([false, false])
  expect([isPrerelease('1.0.0-rc.1'), isPrerelease('1.0.0+a-b')]).toEqual([true, false])
})

const keys = () => {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  return {
    privateKey,
    raw: Buffer.from(publicKey.export({ format: 'jwk' }).x!, 'base64url').toString('base64'),
  }
}
const entry = (value: object, key: KeyObject) => {
  const release = JSON.stringify(value)
  return JSON.stringify({ release, signature: sign(null, Buffer.from(release), key).toString('base64') })
}

test('only a signed entry for this system counts', () => {
  const { privateKey, raw } = keys()
  const release = {
    version: '1.0.0',
    system: process.platform,
    processor: process.arch,
    file: 'quillmere-1.0.0.tar.gz',
    size: 1,
    sha512: 'aa',
  }
  const good = entry(release, privateKey)
  expect(readFeedEntry(good, raw)).toEqual(release)
  const unsigned = 'The update feed has no valid signature.'
  expect(() => readFeedEntry(good, keys().raw)).toThrow(unsigned)
  expect(() => readFeedEntry(good.replace('1.0.0', '9.0.0'), raw)).toThrow(unsigned)
  expect(() => readFeedEntry('<html>', raw)).toThrow('The update feed cannot be read.')
  expect(() => readFeedEntry(entry({ ...release, processor: 'mips' }, privateKey), raw)).toThrow(
    'another system',
  )
  expect(() => readFeedEntry(entry({ ...release, file: '../x' }, privateKey), raw)).toThrow('cannot be read')
})
