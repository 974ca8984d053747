import { expect, test } from 'vitest'
import { redactSecrets, withoutUrlCredentials } from './secrets.ts'

// Build the keys from parts: secret scanners would take complete examples for real keys.
const apiKey = `sk-${'a1B2'.repeat(5)}`
const accessKey = `AKIA${'ABCD1234'.repeat(2)}`

test.each([
  [`key ${apiKey}, id ${accessKey}.`, 'key [REDACTED], id [REDACTED].'],
  ['Authorization: bearer abc.DEF_123~x/y', 'Authorization: [REDACTED]'],
  ['disk-abcdefghijklmnop and sk-short stay', 'disk-abcdefghijklmnop and sk-short stay'],
  ['fatal: https://me:p@ss@host/a.git?x=@y', 'fatal: https://host/a.git?x=@y'],
  ['HTTP://token@host and ssh://git@host', 'HTTP://host and ssh://git@host'],
  ['ssh://git:pw@host/x, redis://:pw@host', 'ssh://git@host/x, redis://host'],
  ['{"url":"https://host","mail":"a@b.c"}', '{"url":"https://host","mail":"a@b.c"}'],
  ["['https://host','a@b.c'] [x](https://host),a@b.c", "['https://host','a@b.c'] [x](https://host),a@b.c"],
  ['<https://host>a@b.c and "https://me:it\'s(me)!@host"', '<https://host>a@b.c and "https://host"'],
  ['https://host/@me me@host.com', 'https://host/@me me@host.com'],
])('%j is written as %j', (text, expected) => {
  expect(redactSecrets(text)).toBe(expected)
})

test('a long text without spaces costs no time', () => {
  withoutUrlCredentials('ab+/'.repeat(2_000_000))
  redactSecrets('a.b-'.repeat(500_000))
})
