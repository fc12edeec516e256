import { randomUUID } from 'node:crypto'
import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Store } from '../store/openStore.ts'

const KEPT_MS = 30 * 24 * 60 * 60 * 1000

/**
 * Keeps the picture of an element and answers its path. Messages name it there, and drafts that nobody has sent yet; old
 * ones that no message names go with the next.
 */
export async function keepPickedPicture(dataDir: string, store: Store, picture: Uint8Array): Promise<string> {
  const folder = join(dataDir, 'browser', 'picked')
  await mkdir(folder, { recursive: true })
  await removeUnused(folder, store)
  const path = join(folder, `element-${randomUUID().slice(0, 8)}.png`)
  await writeFile(path, picture)
  return path
}

async function removeUnused(folder: string, store: Store): Promise<void> {
  const names = await readdir(folder)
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
