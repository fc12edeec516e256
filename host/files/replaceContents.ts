import { randomUUID } from 'node:crypto'
import {
  access,
  chmod,
  constants,
  open,
  readFile,
  realpath,
  rename,
  rm,
  stat,
  truncate,
  writeFile,
} from 'node:fs/promises'
import { dirname, join } from 'node:path'

/** Gives a file of the user's a new text. A full disk leaves the old one in place, and a link stays one. */
export async function replaceContents(path: string, text: Buffer): Promise<void> {
  const place = await realpath(path)
  // A file that takes another's place asks nobody whether that one may be changed.
  await access(place, constants.W_OK)
  const { mode, nlink } = await stat(place)
  // Other names of the same file would keep the old text.
  if (nlink > 1) return writeInPlace(place, text)
  await moveIntoPlace(place, text, mode).catch((error: NodeJS.ErrnoException) => {
    if (!STAYS_IN_PLACE.has(error.code)) throw error
    return writeInPlace(place, text)
  })
}

/** It may be written, but not moved: another program reads it, it is mounted by itself, or its folder is someone else's. */
const STAYS_IN_PLACE = new Set<string | undefined>(['EACCES', 'EBUSY', 'EPERM'])

async function moveIntoPlace(place: string, text: Buffer, mode: number): Promise<void> {
  const draft = join(dirname(place), `.quorvane-${randomUUID()}`)
  try {
    const file = await open(draft, 'wx', mode)
    try {
      await file.writeFile(text)
      await file.sync()
    } finally {
      await file.close()
    }
    // The process's own mask may have taken permissions away.
    await chmod(draft, mode)
    await rename(draft, place)
  } catch (error) {
    await rm(draft, { force: true })
    throw error
  }
}

async function writeInPlace(place: string, text: Buffer): Promise<void> {
  const before = await readFile(place)
  try {
    await overwrite(place, text)
  } catch (error) {
    await overwrite(place, before)
    throw error
  }
}

/** Emptied first, it would give up its place on a disk that others fill. */
async function overwrite(place: string, text: Buffer): Promise<void> {
  await writeFile(place, text, { flag: 'r+' })
  await truncate(place, text.length)
}
