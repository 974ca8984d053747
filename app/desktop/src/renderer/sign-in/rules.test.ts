import { createRoot } from 'solid-js'
import { expect, test, vi } from 'vitest'
import { type AuthForm, type AuthMode, checkAuthForm, createCooldown } from './rules.ts'

const filled: AuthForm = {
  email: ' Ada@Example.com ',
  displayName: 'Ada',
  password: 'password',
  confirmPassword: 'password',
  verificationCode: ' 123456 ',
}

test('the first thing that is wrong with the form is named', () => {
  const cases: [AuthMode | 'reset, code sent', Partial<AuthForm>, string][] = [
    ['login', {}, ''],
    ['login', { email: ' ' }, 'Email is required.'],
    ['login', { email: 'ada@example' }, 'Enter a valid email address.'],
    ['login', { password: '' }, 'Password is required.'],
    ['login', { password: 'short' }, 'Password must be at least 8 characters.'],
    ['register', {}, ''],
    ['register', { displayName: ' ', password: '' }, 'Name is required.'],
    ['register', { password: 'short', verificationCode: '1' }, 'Password must be at least 8 characters.'],
    ['register', { verificationCode: '12345' }, 'Email code must be 6 digits.'],
    ['reset', { password: '', verificationCode: '' }, ''],
    ['reset, code sent', {}, ''],
    ['reset, code sent', { verificationCode: '１２３４５６', password: '' }, 'Email code must be 6 digits.'],
    ['reset, code sent', { password: '' }, 'New password is required.'],
    ['reset, code sent', { confirmPassword: '' }, 'Confirm new password is required.'],
    ['reset, code sent', { confirmPassword: 'Password' }, 'Passwords do not match.'],
  ]
  for (const [mode, change, message] of cases)
    expect(
      checkAuthForm(mode.split(',')[0] as AuthMode, mode !== 'reset', { ...filled, ...change }),
      `${mode} ${JSON.stringify(change)}`,
    ).toBe(message)
})

test('the cooldown counts down to 0, and whatever is no positive number counts as 0', () => {
  vi.useFakeTimers()
  createRoot((dispose) => {
    const cooldown = createCooldown()
    for (const value of [undefined, null, 'soon', -5]) {
      cooldown.start(value)
      expect(cooldown.seconds()).toBe(0)
    }
    cooldown.start(60)
    cooldown.start(2)
    vi.advanceTimersByTime(1000)
    expect(cooldown.seconds()).toBe(1)
    vi.advanceTimersByTime(5000)
    expect(cooldown.seconds()).toBe(0)
    dispose()
  })
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})
