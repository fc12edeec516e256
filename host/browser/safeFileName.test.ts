import { expect, it } from 'vitest'
import { safeFileName } from './downloads.ts'

it.each([
  ['../../.bashrc', 'bashrc'],
  ['C:\\Windows\\con.txt', '_con.txt'],
  ['a:b\n?.csv ', 'a_b__.csv'],
  ['..', 'download'],
  [`${'語'.repeat(300)}.pdf`, `${'語'.repeat(65)}.pdf`],
])('keeps %j in its folder as %s', (suggested, name) => {
  expect(safeFileName(suggested)).toBe(name)
})
