/*
 * Checks how `programPath` resolves names, with a made-up environment and file list, so the
 * Windows cases run on any system.
 */
import { expect, it } from 'vitest'
import { programPath } from './programPath.ts'

/**
 * The mixed case of the names, the relative entry and the quotes are all things that the search
 * has to cope with.
 */
const env = {
  Path: '.;"C:\\Program Files\\Git\\cmd";C:\\Tools',
  PathExt: '.EXE;.CMD',
  SystemRoot: 'C:\\Windows',
}
/**
 * The relative paths stand for a program in the current folder, which must not be chosen.
 */
const files = [
  'C:\\Tools\\git.exe',
  'C:\\Program Files\\Git\\cmd\\git.exe',
  'C:\\Tools\\npx.cmd',
  'git.exe',
  '.\\git.exe',
]
const find = (name: string, platform: NodeJS.Platform = 'win32') =>
  programPath(name, { platform, env, exists: (path) => files.includes(path) })

it.each([
  ['git', 'C:\\Program Files\\Git\\cmd\\git.exe'],
  ['npx.cmd', 'C:\\Tools\\npx.cmd'],
  // The name alone isn't safe, since Windows would also find a program of that name in the project.
  ['uvx', 'C:\\Windows\\System32\\uvx.exe'],
  ['D:\\own\\agent.exe', 'D:\\own\\agent.exe'],
])('starts %s by its full path on Windows', (name, path) => {
  expect(find(name)).toBe(path)
})

it('starts a program by its plain name on Linux, which searches only the folders in PATH', () => {
  expect(find('git', 'linux')).toBe('git')
})
