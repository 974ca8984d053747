import { expect, test } from 'vitest'
import { headingNames } from './heading-names.ts'

test('headings are named as code hosts name them', () => {
  expect(headingNames(['Set-up & use', ' 部署：第 2 步', 'my_file.ts', 'Notes', 'Notes'])).toEqual([
    'set-up--use',
    '部署第-2-步',
    'my_filets',
    'notes',
    'notes-1',
  ])
})
