import { existsSync, mkdirSync, readdirSync, renameSync, rmdirSync } from 'node:fs'
import type * as Files from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { beforeEach, expect, it, vi } from 'vitest'
import type { HostEventOf } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import type { HostSocketFrame } from '../../renderer/contracts/wire/frames.ts'
import { clearKeptFolders, moveAside } from './keptFolders.ts'
import { hostForFolders, testFolder, testRepository } from './testRepository.ts'

const disk = vi.hoisted(() => ({ percentFree: (): number => 50, undeletable: '' }))
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof Files>()
  const rm: typeof real.rm = async (path, options) => {
    if (path === disk.undeletable) throw new Error('EACCES')
    await real.rm(path, options)
  }
  return { ...real, rm, statfs: async () => ({ bavail: disk.percentFree(), blocks: 100 }) }
})
beforeEach(() => void (disk.percentFree = () => 50))

const { host, call } = hostForFolders()

it("keeps the whole folder of a deleted worktree, hidden from the project's Git status", async () => {
  const project = testRepository({ a: '1', '.gitignore': 'data\nnotes/\ninner/\n' })
  const worktree = testFolder(join(project.path, 'trees/work'))
  project.git('worktree', 'add', '--quiet', worktree.path)
  const files = { a: '2', data: 'x'.repeat(3_000_000), 'notes/1': 'note' }
  worktree.write(files)
  const inner = testFolder(join(worktree.path, 'inner'))
  mkdirSync(inner.path)
  inner.git('init', '--quiet')
  inner.write({ mine: 'mine' })
  const seen = await call('gitListOwnWorkInside', { projectLocation: worktree.location })
  expect(seen).toMatchObject({ ignored: ['data', 'inner/', 'notes/'], repositories: ['inner'] })
  expect(seen).not.toHaveProperty('lost')

  const socket = await host().client.connect()
  const removal = { path: worktree.path, force: true, deleteBranch: false }
  await call('gitRemoveWorktree', { projectLocation: project.location, ...removal })
  const isTold = (frame: HostSocketFrame): frame is HostSocketFrame & { event: HostEventOf<'folder-kept'> } =>
    (frame as { event?: { type: string } }).event?.type === 'folder-kept'
  const { folder, until } = (await socket.next(isTold)).event
  await socket.close()

  expect(existsSync(worktree.path)).toBe(false)
  const kept = testFolder(folder)
  for (const [name, text] of Object.entries(files)) expect(kept.read(name)).toBe(text)
  expect(testFolder(join(folder, 'inner')).git('status', '--porcelain')).toBe('?? mine\n')
  expect(basename(folder)).toBe(`${until}-work`)
  expect(project.git('status', '--porcelain')).toBe('')
  // A new worktree with the same name gets the same place in the repository.
  project.git('worktree', 'add', '--quiet', '--force', worktree.path, 'work')
  expect(kept.git('rev-parse', '--show-toplevel').trim()).toBe(project.path)
})

it('lists ignored files that would be lost because the disk is almost full', async () => {
  const project = testRepository({ a: '1', '.gitignore': 'data\n.env\n' })
  const worktree = testFolder(join(testFolder().path, 'work'))
  project.git('worktree', 'add', '--quiet', worktree.path)
  worktree.write({ data: 'x'.repeat(3_000_000), '.env': 'KEY=1', new: 'new' })
  disk.percentFree = () => 9
  const seen = await call('gitListOwnWorkInside', { projectLocation: worktree.location })
  expect(seen).toMatchObject({ ignored: ['.env', 'data'], lost: ['data'] })
})

it('deletes the kept folders of removed worktrees when they expire, or earlier if the disk is almost full', async () => {
  const parent = testFolder().path
  const names = ['old', 'first', 'second', 'third']
  const places: string[] = []
  for (const name of names) {
    mkdirSync(join(parent, name))
    places.push((await moveAside(join(parent, name)))!.folder)
  }
  const place = dirname(places[0]!)
  const left = () => readdirSync(place).filter((name) => !name.startsWith('.'))
  renameSync(places[0]!, join(place, '2020-01-31-old'))
  // Its files belong to another user, as after a container has written them.
  const stuck = join(place, '2019-01-31-stuck')
  mkdirSync(stuck)
  disk.undeletable = stuck
  const onStuck = vi.fn()
  expect(await clearKeptFolders([place], onStuck)).toEqual([])
  expect(onStuck).toHaveBeenCalledOnce()
  disk.undeletable = ''
  rmdirSync(stuck)
  expect(left()).toEqual(places.slice(1).map((path) => basename(path)))

  // Each deleted folder frees a hundredth of the disk.
  disk.percentFree = () => 12 - left().length
  await clearKeptFolders([place], onStuck)
  expect(left()).toEqual([basename(places[2]!), basename(places[3]!)])

  disk.percentFree = () => 0
  expect(await clearKeptFolders([place, join(parent, 'unplugged')], onStuck)).toEqual([place])
  expect(existsSync(place)).toBe(false)
})
