/*
 * Tests the helpers that turn typed or stored text into project locations, folder paths, project
 * names and icon references. The tables concentrate on the edges: roots, trailing separators, WSL
 * paths, and input that must be rejected.
 */
import { expect, it } from 'vitest'
import {
  projectNameFromCloneSource,
  validateParentFolder,
  validateProjectName,
} from './create/projectNames.ts'
import { parseProjectIconRef } from './icons/projectIconRef.ts'
import { joinChildPath, parentFolderOf, remoteProjectLocation } from './locations.ts'

const UNC = '\\\\wsl.localhost\\Debian\\home'

// Without a platform, the kind is guessed from the path, so the drive letter in "D:/src" gives
// `windows`. A known platform overrides the guess: "C:\work" on darwin stays `posix`. A WSL path
// is recognized before the platform is looked at.
it.each([
  ['D:/src', 'an unknown platform', 'windows', undefined],
  ['/srv/app', 'an unknown platform', 'posix', undefined],
  ['C:\\work', 'macOS', 'posix', 'darwin'],
  [UNC, 'Linux', 'wsl', 'linux'],
])('treats the path %s on %s as %s', (path, _platformName, kind, platform) => {
  expect(remoteProjectLocation('key', path, platform)).toMatchObject({ kind, remoteServerId: 'key' })
})

// Cutting "/me" at its last separator leaves an empty text, which must become "/". Cutting "C:\me"
// leaves "C:", which needs its backslash back to mean the root of the drive. Joining removes that
// separator first, so it isn't doubled.
it.each([
  ['/home/me/', 'posix', '/home', '/home/x'],
  ['/me', 'posix', '/', '/x'],
  ['C:\\me', 'windows', 'C:\\', 'C:\\x'],
] as const)('the folder %s (%s) is in %s, next to %s', (path, kind, parent, sibling) => {
  expect(parentFolderOf(path, kind)).toBe(parent)
  expect(joinChildPath(parent, 'x', kind)).toBe(sibling)
})

it.each([
  ['a blank text', ' ', 'Enter a project name.'],
  ['".."', ' .. ', "That name isn't allowed."],
  ['a text with a backslash', 'a\\b', 'A name can\'t contain / \\ : * ? " < > or |.'],
  ['a text of 256 characters', 'x'.repeat(256), 'That name is too long.'],
])('rejects %s as a project name', (_case, name, message) => {
  expect(validateProjectName(name)).toBe(message)
})

it('accepts "..." as a project name', () => {
  expect(validateProjectName('...')).toBeUndefined()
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
])('for the clone source %j, suggests the name %j', (source, name) => {
  expect(projectNameFromCloneSource(source)).toBe(name)
})

it('suggests no name for the clone source "///"', () => {
  expect(projectNameFromCloneSource('///')).toBe('')
})

// Most rows fail on an empty segment, "..", a drive prefix or a backslash. In "lucide:box:" the
// second colon must be followed by a color, so the text matches neither form.
it.each([
  'file:',
  'file:../a.png',
  'file:/a.png',
  'file:C:a.png',
  'file:a\\b.png',
  'file:a//b.png',
  'lucide:box:',
])('rejects the invalid icon "%s"', (text) => expect(parseProjectIconRef(text)).toBeUndefined())
