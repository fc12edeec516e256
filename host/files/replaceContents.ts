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

/**
 * Gives a file of the user's a new text. A full disk leaves the old one in place, and a link stays one. `mayReplace` is asked at the
 * last moment, and throws if not: to have the new text on the disk takes a while.
 */
export async function replaceContents(
  path: string,
  text: Buffer,
  mayReplace: MayReplace = async () => undefined,
): Promise<void> {
  const place = await realpath(path)
  // A file that takes another's place asks nobody whether that one may be changed.
  await access(place, constants.W_OK)
  const { mode, nlink, uid, gid } = await stat(place)
  // Other names of the same file would keep the old text.
  if (nlink > 1) return writeInPlace(place, text, mayReplace)
  await moveIntoPlace(place, text, { mode, uid, gid, mayReplace }).catch((error: NodeJS.ErrnoException) => {
    if (!STAYS_IN_PLACE.has(error.code)) throw error
    return writeInPlace(place, text, mayReplace)
  })
}

/**
 * It may be written, but not moved: another program reads it, it is mounted by itself, its folder is someone else's, or
 * a new file can't be given its owner (in a container, that one may not even exist).
 */
const STAYS_IN_PLACE = new Set<string | undefined>(['EACCES', 'EBUSY', 'EINVAL', 'ENOSYS', 'EPERM'])

type MayReplace = () => Promise<unknown>

async function moveIntoPlace(
  place: string,
  text: Buffer,
  { mode, uid, gid, mayReplace }: { mode: number; uid: number; gid: number; mayReplace: MayReplace },
): Promise<void> {
  const draft = join(dirname(place), `.quorvane-${randomUUID()}`)
  try {
    const file = await open(draft, 'wx', mode)
    try {
      const own = await file.stat()
      // A server or a colleague may have its rights only as the owner, or through the group.
      if (own.uid !== uid || own.gid !== gid) await file.chown(uid, gid)
      await file.writeFile(text)
      await file.sync()
    } finally {
      await file.close()
    }
    // The process's own mask may have taken permissions away.
    await chmod(draft, mode)
    await mayReplace()
    await rename(draft, place)
  } catch (error) {
    await rm(draft, { force: true })
    throw error
  }
}

async function writeInPlace(place: string, text: Buffer, mayReplace: MayReplace): Promise<void> {
  const before = await readFile(place)
  await mayReplace()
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
