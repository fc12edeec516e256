/*
 * Passes an invented environment and file check to the search for shells, so the tests give the
 * same results on every system.
 */
import { expect, it } from 'vitest'
import { findWindowsShells, windowsTerminalShell } from './windowsShells.ts'

const PWSH = 'C:\\Apps\\PowerShell\\7\\pwsh.exe'
const CMD = 'C:\\Windows\\System32\\cmd.exe'
/**
 * `PATH` repeats the PowerShell folder in lower case and ends with an empty entry. Neither may add
 * another shell to the list.
 */
const env = { ProgramFiles: 'C:\\Apps', SystemRoot: 'C:\\Windows', PATH: 'C:\\bin;c:\\apps\\powershell\\7;' }
const shells = findWindowsShells(env, (path) => !path.startsWith('C:\\bin'))

it('lists every installed shell once, with the newest PowerShell first', () => {
  expect(shells.map(({ kind }) => kind)).toEqual(['pwsh', 'powershell', 'cmd'])
})

// A path that isn't installed falls back to the best shell but keeps the user's arguments. A path
// in other letter case still matches, and the result has the spelling of the list.
it.each([
  ['auto', '', PWSH, ['-NoLogo']],
  ['D:\\gone.exe', ' -NoProfile ', PWSH, ['-NoLogo', '-NoProfile']],
  [CMD.toUpperCase(), '/k "C:\\My Tools\\init.bat"', CMD, ['/k', 'C:\\My Tools\\init.bat']],
])(
  'with the shell %s and the arguments %j in the settings, starts %s with %j',
  (windowsShellPath, windowsShellArguments, file, args) => {
    expect(windowsTerminalShell(shells, { windowsShellPath, windowsShellArguments })).toEqual({ file, args })
  },
)

it('uses PowerShell for scripts that are written for it, even if the user prefers another shell', () => {
  const settings = { windowsShellPath: CMD, windowsShellArguments: '/k init.bat' }
  // `/k init.bat` is dropped, since it was written for `cmd`.
  expect(windowsTerminalShell(shells, settings, true)).toEqual({ file: PWSH, args: ['-NoLogo'] })
})
