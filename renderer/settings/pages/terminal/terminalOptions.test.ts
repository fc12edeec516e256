/*
 * Checks which option a stored Windows shell selects and how the font list marks a stored font.
 */
import { expect, it } from 'vitest'
import { fontOptions, windowsShellChoice } from './terminalOptions.ts'

const shells = [
  { kind: 'pwsh', path: 'C:\\pwsh.exe' },
  { kind: 'cmd', path: 'C:\\cmd.exe' },
] as const

// The second path differs from a listed one only in case, so it still matches. The third matches
// nothing and becomes a third option.
it.each([
  ['auto', 'C:\\pwsh.exe', 2],
  ['c:\\CMD.exe', 'C:\\cmd.exe', 2],
  ['D:\\gone.exe', 'D:\\gone.exe', 3],
])('for the stored shell %s, selects the option %s', (stored, shown, count) => {
  const { value, options } = windowsShellChoice(shells, stored)
  expect([value, options.length]).toEqual([shown, count])
})

it.each([
  ['as "Not installed" if it is missing', ['Hack'], 'Not installed'],
  ['without a note if it is installed', ['menlo'], undefined],
  ['as "May not be installed" if the installed fonts are unknown', undefined, 'May not be installed'],
])('lists the stored font %s', (_case, installed, detail) => {
  // 'menlo' is no exact match, so 'Menlo' is appended there too.
  expect(fontOptions(installed, 'Menlo').at(-1)).toEqual({ id: 'font:Menlo', label: 'Menlo', detail })
})
