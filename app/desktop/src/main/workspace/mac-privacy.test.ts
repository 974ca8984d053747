import { expect, onTestFinished, test } from 'vitest'
import { namePrivacySetting } from './mac-privacy.ts'

test('what macOS may have blocked names the setting, unless a host has refused it', () => {
  const own = Object.getOwnPropertyDescriptor(process, 'platform')!
  onTestFinished(() => void Object.defineProperty(process, 'platform', own))
  Object.defineProperty(process, 'platform', { value: 'darwin' })
  const files = "fatal: cannot change to '/Users/ann/Documents': Operation not permitted"
  const hint = '(macOS may have blocked it: see System Settings, Privacy & Security,'
  expect(namePrivacySetting(`${files}\nhint: more`)).toBe(`${files} ${hint} Full Disk Access.)\nhint: more`)
  const network = 'ssh: connect to host 10.0.0.5 port 22: No route to host'
  expect(namePrivacySetting(network)).toBe(`${network} ${hint} Local Network.)`)
  const ofHost = `ssh box git status failed with code 128: ${files}`
  expect(namePrivacySetting(ofHost)).toBe(ofHost)
})
