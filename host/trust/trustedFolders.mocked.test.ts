import type * as Files from 'node:fs/promises'
import { expect, it, vi } from 'vitest'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type * as Folders from '../files/silentFolders.ts'
import { testFolder } from '../git/testRepository.ts'
import type { HostContext } from '../hostContext.ts'
import { openStore } from '../store/openStore.ts'
import { distrustFolder } from '../testing/trustFolders.ts'
import { findUntrusted, forgetTrust, loadTrustedFolders, trustFolder } from './trustedFolders.ts'
import { placeIfTrusted } from './trustedPlace.ts'

const isSilent = (path: unknown) => String(path).startsWith('/net')

// Paths below /net never respond, as on an unreachable disk.
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof Files>()
  const realpath = (path: string) => (isSilent(path) ? new Promise(() => undefined) : real.realpath(path))
  return { ...real, realpath }
})
vi.mock('../files/silentFolders.ts', async (original) => {
  const real = await original<typeof Folders>()
  const checkFolder = async (path: string) => (isSilent(path) ? 'silent' : real.checkFolder(path))
  const requireReachableFolder = async (path: string) => {
    if (isSilent(path)) throw new Error('silent')
    return real.requireReachableFolder(path)
  }
  return { ...real, checkFolder, requireReachableFolder }
})

it("still detects whether other folders are trusted if a project's disk doesn't respond", async () => {
  const store = openStore(':memory:')
  const project = { id: 'cakes', location: { kind: 'posix', path: '/net/cakes' } } as Project
  const catalog = { projects: () => [project], threadsOf: () => [{} as Thread] }
  const host = { store, catalog } as unknown as HostContext
  const folder = testFolder().path
  distrustFolder(folder)
  const read = async () => ''
  loadTrustedFolders(host, read)
  expect(await findUntrusted(folder, read)).toMatchObject({ folder })
  expect(await placeIfTrusted('/net/cakes')).toBe(undefined)
  await trustFolder(read, folder)
  await forgetTrust(host, folder)
  expect(await findUntrusted(folder, read)).toMatchObject({ folder })
})
