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
 * Replaces the contents of one of the user's files. A full disk leaves the old text intact, and
 * links stay links. Writing takes a while, so `mayReplace` is called right before the replacement,
 * and can throw to prevent it.
 */
export async function replaceContents(
  path: string,
  text: Buffer,
  mayReplace: MayReplace = async () => undefined,
): Promise<void> {
  const place = await realpath(path)
  // `rename` ignores the permissions of the file that it replaces, so check them first.
  await access(place, constants.W_OK)
  const { mode, nlink, uid, gid } = await stat(place)
  // Write into a file that has hard links, instead of replacing it. Otherwise, the old text would stay under
  // the file's other names.
  if (nlink > 1) return writeInPlace(place, text, mayReplace)
  await moveIntoPlace(place, text, { mode, uid, gid, mayReplace }).catch((error: NodeJS.ErrnoException) => {
    if (!STAYS_IN_PLACE.has(error.code)) throw error
    return writeInPlace(place, text, mayReplace)
  })
}

/**
 * Errors after which the file is overwritten instead of replaced: another program has it open, it
 * is a mount point, its folder isn't writable, or a new file can't get the same owner (which may
 * not even exist in a container).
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
      // Keep the owner and the group, because other users may only have access through these.
      if (own.uid !== uid || own.gid !== gid) await file.chown(uid, gid)
      await file.writeFile(text)
      await file.sync()
    } finally {
      await file.close()
    }
    // Set the permissions again, because the process's umask may have removed some.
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

/**
 * Overwrites before truncating: emptying the file first would free disk space that other programs could take.
 */
async function overwrite(place: string, text: Buffer): Promise<void> {
  await writeFile(place, text, { flag: 'r+' })
  await truncate(place, text.length)
}
