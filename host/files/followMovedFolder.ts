import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'
import { attachmentsFolder, attachmentsMark } from './attachments.ts'

const KNOWN = 'attachmentsFolder'
/** The columns that contain absolute attachment paths, by which agents and clients open the files. */
const NAMING = [
  ['items', 'payload'],
  ['thread_states', 'record'],
  ['schedules', 'record'],
  ['host', 'value'],
] as const

/** Updates the stored attachment paths after the data folder was moved, copied or restored elsewhere. */
export function followMovedFolder(store: Store, dataDir: string): void {
  const mark = attachmentsMark(dataDir)
  const known = readHostValue<string>(store, KNOWN)
  if (known === mark) return
  store.transaction(() => {
    for (const former of known === undefined ? findFormer(store, dataDir) : [known]) {
      for (const [table, column] of NAMING)
        store
          .prepare(`UPDATE ${table} SET ${column} = replace(${column}, ?, ?) WHERE instr(${column}, ?)`)
          .run(former, mark, former)
      // A new revision invalidates the clients' cached conversations.
      store.prepare(`UPDATE thread_states SET revision = random() & ${Number.MAX_SAFE_INTEGER}`).run()
    }
    writeHostValue(store, KNOWN, mark)
  })
}

/**
 * Finds former locations of the data folder. Earlier versions didn't store these, so this searches the
 * messages for attachment paths. A location only counts if its attachments exist in the current data folder.
 */
function findFormer(store: Store, dataDir: string): string[] {
  const rows = store
    .prepare("SELECT payload FROM items WHERE type = 'user_message' AND instr(payload, '.quorvane')")
    .all<{ payload: string }>()
  const found = new Set<string>()
  for (const { payload } of rows)
    for (const [, former = '', owner = ''] of payload.matchAll(
      /"((?:[^"\\]|\\.)+[\\/]\.quorvane[\\/]+attachments[\\/]+)([\da-f]{20})[\\/]/g,
    ))
      if (!found.has(former) && existsSync(join(attachmentsFolder(dataDir), owner))) found.add(former)
  found.delete(attachmentsMark(dataDir))
  return [...found]
}
