import { symlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, posix, relative, win32 } from 'node:path'
import { expect, it } from 'vitest'
import { hostForFolders, testFolder } from '../git/testRepository.ts'
import { isOnNetwork, isSamePath } from './hostPath.ts'

const { host } = hostForFolders()
const addProject = (path: string) =>
  host().client.post('/api/projects/command', { kind: 'add-existing', path })

it.each([
  ['C:\\work\\tree', 'C:/work/tree', win32, true],
  ['c:\\Work\\tree\\', 'C:/work/tree', win32, true],
  ['\\\\server\\share\\tree', '//server/share/tree', win32, true],
  ['C:\\work\\tree', 'D:/work/tree', win32, false],
  ['C:\\work\\tree', 'C:/work/tree-2', win32, false],
  ['/work/tree/', '/work/tree', posix, true],
  ['/work/Tree', '/work/tree', posix, false],
])('considers %s and %s the same path: $3', (one, other, platform, isSame) => {
  expect(isSamePath(one, other, platform)).toBe(isSame)
})

it('accepts a folder path that starts with ~', async () => {
  const { path } = testFolder()
  expect(await addProject(`~/${relative(homedir(), path)}`)).toMatchObject({
    project: { location: { path } },
  })
})

it('finds the existing project when its folder is added through a link', async () => {
  const [folder, link] = [testFolder(), join(testFolder().path, 'link')]
  symlinkSync(folder.path, link)
  const { project } = (await addProject(folder.path)) as { project: object }
  expect(await addProject(link)).toMatchObject({ project, created: false })
})

it("explains why a folder can't be added", async () => {
  const folder = testFolder()
  folder.write({ file: '' })
  await expect(addProject('work/app')).rejects.toThrow('not a full path')
  await expect(addProject(join(folder.path, 'file'))).rejects.toThrow('is a file')
  await expect(addProject(join(folder.path, 'missing'))).rejects.toThrow("doesn't exist")
})

it.each([
  [String.raw`\\evil\share\x.png`, 'win32', true],
  ['//evil/share/x.png', 'win32', true],
  [String.raw`C:\x.png`, 'win32', false],
  ['//x.png', 'linux', false],
] as const)('considers %s on %s a network path: %s', (path, platform, expected) => {
  expect(isOnNetwork(path, platform)).toBe(expected)
})
