import { randomUUID } from 'node:crypto'
import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { storeOwnFile } from '../files/attachments.ts'
import type { Store } from '../store/openStore.ts'

const KEPT_MS = 30 * 24 * 60 * 60 * 1000

/**
 * Saves the picture of an element that the user has picked, and returns its path. It is stored like an
 * attachment, so that it moves to another host together with its thread.
 */
export async function keepPickedPicture(dataDir: string, store: Store, picture: Uint8Array): Promise<string> {
  await removeUnused(join(dataDir, 'browser', 'picked'), store)
  return storeOwnFile(dataDir, 'picked', `element-${randomUUID().slice(0, 8)}.png`, picture)
}

/**
 * Deletes old pictures of picked elements from the folder in which earlier versions stored them, except those
 * that messages still refer to.
 */
async function removeUnused(folder: string, store: Store): Promise<void> {
  const names = await readdir(folder).catch(() => [])
  const ages = await Promise.all(
    names.map(async (name) => Date.now() - (await stat(join(folder, name))).mtimeMs),
  )
  const old = names.filter((_, index) => ages[index]! > KEPT_MS)
  if (old.length === 0) return
  const messages = store
    .prepare("SELECT payload FROM items WHERE type = 'user_message' AND instr(payload, 'element-')")
    .all<{ payload: string }>()
  const isUsed = (name: string) => messages.some(({ payload }) => payload.includes(name))
  await Promise.all(
    old.filter((name) => !isUsed(name)).map((name) => rm(join(folder, name), { force: true })),
  )
}
