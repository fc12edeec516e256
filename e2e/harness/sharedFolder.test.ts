/*
 * Checks, with real folders in the system's temporary directory, that parallel callers share one
 * folder, and that neither a dead process's lock nor a failed build blocks later calls.
 */
import { spawnSync } from 'node:child_process'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { sharedFolder } from './sharedFolder.ts'

async function recipe() {
  const shelf = await mkdtemp(join(tmpdir(), 'quorvane-shelf-'))
  onTestFinished(() => rm(shelf, { recursive: true }))
  const make = vi.fn(async (folder: string) => {
    await mkdir(folder, { recursive: true })
  })
  return { shelf, version: () => 'one', make }
}

it('creates the shared folder once for parallel callers, and again when its version changes', async () => {
  const first = await recipe()
  const folders = await Promise.all([1, 2, 3].map(() => sharedFolder(first)))
  expect(new Set(folders).size).toBe(1)
  expect(first.make).toHaveBeenCalledTimes(1)
  // Shares the shelf and `make` with the calls above, so only the changed version rules out the
  // finished folder.
  expect(await sharedFolder({ ...first, version: () => 'two' })).not.toBe(folders[0])
})

it('creates the shared folder even if an earlier attempt died or failed', async () => {
  const first = await recipe()
  await mkdir(join(first.shelf, 'lock'))
  // `spawnSync` returns once its process has ended, so the lock's owner counts as dead and its
  // file gets removed.
  await writeFile(join(first.shelf, 'lock', `${spawnSync(process.execPath, ['-v']).pid}.dead`), '')
  first.make.mockRejectedValueOnce(new Error('broken'))
  await expect(sharedFolder(first)).rejects.toThrow('broken')
  await sharedFolder(first)
  // The failed attempt left no `finished` file, so the second call had to make the folder again.
  expect(first.make).toHaveBeenCalledTimes(2)
})
