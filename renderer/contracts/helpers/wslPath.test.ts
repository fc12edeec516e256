/*
 * Checks the conversion between Linux paths and Windows paths on the WSL share, in both directions
 * and for other spellings.
 */
import { expect, it } from 'vitest'
import { parseWslUncPath, wslUncPath } from './wslPath.ts'

it.each([
  ['/home/me', String.raw`\\wsl.localhost\Ubuntu\home\me`],
  ['/', String.raw`\\wsl.localhost\Ubuntu`],
])('converts between the WSL path %s and the Windows path %s', (linuxPath, uncPath) => {
  expect(wslUncPath('Ubuntu', linuxPath)).toBe(uncPath)
  expect(parseWslUncPath(uncPath)).toEqual({ distro: 'Ubuntu', linuxPath })
})

it.each([
  [String.raw`\\wsl$\Debian\srv\a b`, { distro: 'Debian', linuxPath: '/srv/a b' }],
  ['//WSL.localhost/Debian/srv/', { distro: 'Debian', linuxPath: '/srv' }],
])('finds the WSL distribution and path in %s: %j', (path, parsed) => {
  expect(parseWslUncPath(path)).toEqual(parsed)
})

// The share's name must follow exactly two leading slashes and be followed by a distribution, so
// the bare share, another server and a drive letter are rejected.
it.each([
  String.raw`\\wsl.localhost`,
  String.raw`\\server\wsl.localhost\a`,
  String.raw`C:\wsl.localhost\a`,
  '/home/me',
])('finds no WSL distribution in %s', (path) => {
  expect(parseWslUncPath(path)).toBeUndefined()
})
