import { createSignal } from 'solid-js'
import { expect, test } from 'vitest'
import { createEdited } from './edited.ts'

test('a text that somebody else has changed meanwhile is neither followed nor replaced unseen', () => {
  const [stored, store] = createSignal('one')
  const [value, edit, others] = createEdited(stored)
  store('two')
  expect([value(), others.theirs()]).toEqual(['two', undefined])
  edit('mine')
  expect(others.theirs()).toBeUndefined()
  store('theirs')
  expect([value(), others.theirs()]).toEqual(['mine', 'theirs'])
  edit('mine and more')
  others.keepMine()
  expect([value(), others.theirs()]).toEqual(['mine and more', undefined])
  store('theirs again')
  others.takeTheirs()
  expect([value(), others.theirs()]).toEqual(['theirs again', undefined])
})
