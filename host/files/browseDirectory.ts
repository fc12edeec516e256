import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import type { HostDirectoryListing } from '../../renderer/contracts/records/projects/projectFile.ts'
import { HOST_TOP_LEVEL_PATH } from '../../renderer/contracts/wire/limits.ts'
import { inDisplayOrder } from './displayOrder.ts'
import { fileError } from './fileError.ts'
import { expandHome, requireAbsolute } from './hostPath.ts'
import { checkFolder } from './silentFolders.ts'

const MAX_ENTRIES = 2_000

type Entry = HostDirectoryListing['entries'][number]

/**
 * Lists a folder on this machine, so that the user can choose a project's location. An
 * empty path means the home folder.
 */
export async function browseDirectory(path: string): Promise<HostDirectoryListing> {
  const homePath = homedir()
  if (path === HOST_TOP_LEVEL_PATH) return { path, homePath, entries: await listDrives(), truncated: false }
  const listed = resolve(path === '' ? homePath : requireAbsolute(expandHome(path)))
  const found = await readdir(listed, { withFileTypes: true }).catch((error: unknown) => {
    throw fileError(error, path)
  })
  const entries = await Promise.all(
    found.map(async (entry): Promise<Entry> => {
      const place = join(listed, entry.name)
      const isLinkedFolder =
        entry.isSymbolicLink() && (await stat(place).catch(() => undefined))?.isDirectory()
      const type = entry.isDirectory() || isLinkedFolder ? 'directory' : 'file'
      return { name: entry.name, path: place, type }
    }),
  )
  const isTop = dirname(listed) === listed
  const parentPath = isTop
    ? process.platform === 'win32'
      ? HOST_TOP_LEVEL_PATH
      : undefined
    : dirname(listed)
  return {
    path: listed,
    ...(parentPath !== undefined && { parentPath }),
    homePath,
    entries: hiddenLast(inDisplayOrder(entries)).slice(0, MAX_ENTRIES),
    truncated: entries.length > MAX_ENTRIES,
  }
}

/** Moves hidden entries to the end. A home folder has dozens of them, and projects are rarely inside. */
function hiddenLast(entries: readonly Entry[]): Entry[] {
  const isHidden = ({ name }: Entry) => name.startsWith('.')
  return [...entries.filter((entry) => !isHidden(entry)), ...entries.filter(isHidden)]
}

/** Lists the drives on Windows, the only system with several root folders. */
async function listDrives(): Promise<Entry[]> {
  const letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'.split('').map((letter) => `${letter}:\\`)
  const found = await Promise.all(letters.map(checkFolder))
  return letters
    .filter((_path, index) => found[index] === 'there')
    .map((path) => ({ name: path, path, type: 'directory' }))
}
