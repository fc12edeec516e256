import { expect, it } from 'vitest'
import {
  projectNameFromCloneSource,
  validateParentFolder,
  validateProjectName,
} from './create/projectNames.ts'
import { parseProjectIconRef } from './icons/projectIconRef.ts'
import { joinChildPath, parentFolderOf, remoteProjectLocation } from './locations.ts'

const UNC = '\\\\wsl.localhost\\Debian\\home'

it.each([
  ['D:/src', undefined, 'windows'],
  ['/srv/app', undefined, 'posix'],
  ['C:\\work', 'darwin', 'posix'],
  [UNC, 'linux', 'wsl'],
])('treats the path %s on a machine with platform %s as %s', (path, platform, kind) => {
  expect(remoteProjectLocation('key', path, platform)).toMatchObject({ kind, remoteServerId: 'key' })
})

it.each([
  ['/home/me/', 'posix', '/home', '/home/x'],
  ['/me', 'posix', '/', '/x'],
  ['C:\\me', 'windows', 'C:\\', 'C:\\x'],
] as const)('the folder %s (%s) is in %s, next to %s', (path, kind, parent, sibling) => {
  expect(parentFolderOf(path, kind)).toBe(parent)
  expect(joinChildPath(parent, 'x', kind)).toBe(sibling)
})

it.each([
  [' ', 'Enter a project name.'],
  [' .. ', "That name isn't allowed."],
  ['a\\b', 'A name can\'t contain / \\ : * ? " < > or |.'],
  ['x'.repeat(256), 'That name is too long.'],
  ['...', undefined],
])('the error for the project name %j is: %s', (name, message) => {
  expect(validateProjectName(name)).toBe(message)
})

it('rejects a folder outside WSL if the user has chosen WSL, and the other way round', () => {
  expect(validateParentFolder('C:\\', { kind: 'wsl', distro: 'Debian' })).toBe(
    'Choose a folder inside Debian (a \\\\wsl.localhost path).',
  )
  expect(validateParentFolder(UNC, { kind: 'native' })).toContain('inside WSL')
  expect(validateParentFolder(UNC, { kind: 'wsl', distro: 'Debian' })).toBeUndefined()
})

it.each([
  ['https://forge.example/team/app.GIT?x=1#y', 'app'],
  [' git@forge.example:app.git ', 'app'],
  ['C:\\code\\app\\', 'app'],
  ['///', ''],
])('for the clone source %j, suggests the name %j', (source, name) => {
  expect(projectNameFromCloneSource(source)).toBe(name)
})

it.each([
  'file:',
  'file:../a.png',
  'file:/a.png',
  'file:C:a.png',
  'file:a\\b.png',
  'file:a//b.png',
  'lucide:box:',
])('rejects the invalid icon %s', (text) => expect(parseProjectIconRef(text)).toBeUndefined())
