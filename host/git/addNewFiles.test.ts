import { rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { forgetNewFiles } from './addNewFiles.ts'
import { snapshotFolder, withPrivateIndex } from './snapshotFolder.ts'
import { testFolder, testRepository } from './testRepository.ts'

it.each([
  ['a repository', ''],
  ['a folder inside a repository', 'apps/web shop/'],
])(
  'snapshots many new files in %s, also after some were changed, deleted or pruned by Git',
  async (_name, place) => {
    const repository = testRepository({ [`${place}README.md`]: 'Bread' })
    const folder = testFolder(join(repository.path, place))
    const names = Array.from({ length: 250 }, (_, index) => `packages/größe "${index}".js`)
    folder.write(Object.fromEntries(names.map((name) => [name, `module ${name}`])))
    await wait(2100)
    const first = await snapshotFolder(folder.path)
    expect((await snapshotFolder(folder.path)).tree).toBe(first.tree)

    const [changed, gone] = [join(folder.path, names[0]!), names[1]!]
    writeFileSync(changed, `MODULE ${names[0]}`)
    utimesSync(changed, 1, 1)
    folder.git('clean', '--force', '--quiet', '--', gone)
    const { tree } = await snapshotFolder(folder.path)
    expect(folder.git('diff', '--relative', '--name-status', '-z', first.tree, tree).split('\0')).toEqual([
      'M',
      names[0],
      'D',
      gone,
      '',
    ])

    folder.git('prune', '--expire=now')
    expect((await snapshotFolder(folder.path)).tree).toBe(tree)
    folder.git('cat-file', '-e', `${tree}:${place}${names[9]}`)
    forgetNewFiles(folder.path)
    expect((await snapshotFolder(folder.path)).tree).toBe(tree)
  },
)

it('snapshots files whose line endings Git would reject, and skips files deleted meanwhile', async () => {
  const folder = testRepository({ 'old.txt': 'Rye\n' })
  folder.git('config', 'core.autocrlf', 'input')
  folder.git('config', 'core.safecrlf', 'true')
  folder.write({ 'old.txt': 'Rye\r\nOat\r\n', 'new.txt': 'Spelt\r\n', 'gone.txt': '' })
  const { tree } = await snapshotFolder(folder.path, undefined, async (path) => {
    if (path === 'gone.txt') rmSync(join(folder.path, path))
    return false
  })
  expect(folder.git('ls-tree', '--name-only', tree)).toBe('new.txt\nold.txt\n')
})

it('hides file names from other users of the machine', async () => {
  const { path } = testRepository({ 'secret-plan.md': 'Bread' })
  const rights = await withPrivateIndex(path, async (env) => statSync(dirname(env.GIT_INDEX_FILE)).mode)
  expect(rights & 0o077).toBe(0)
})
