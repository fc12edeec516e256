import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import * as z from 'zod'
import { ThreadSchema } from '../../renderer/contracts/records/threads/thread.ts'
import { NO_SIDE_CHATS, type SideChatTable } from './sideChatTable.ts'

const EntrySchema = z.looseObject({
  id: z.string(),
  source: ThreadSchema,
  title: z.string(),
  prompt: z.string(),
})
const SavedSchema = z.object({
  entries: z.array(EntrySchema),
  shownId: z.string().optional(),
  disposing: z.array(EntrySchema),
})

/**
 * Reads the side chats of Quorvane's last run. Without this, their threads would appear as ordinary ones. All
 * side chats are moved to the panel, and unsent messages become drafts.
 */
export function readSideChats(file: string): SideChatTable {
  try {
    const { entries, ...saved } = SavedSchema.parse(JSON.parse(readFileSync(file, 'utf8')))
    const waiting = entries.map((entry) => ({ ...entry, autoStart: false }))
    return { ...saved, entries: waiting, detachedIds: [] } as unknown as SideChatTable
  } catch {
    return NO_SIDE_CHATS
  }
}

export function saveSideChats(file: string, { entries, shownId, disposing }: SideChatTable): void {
  try {
    writeFileSync(`${file}.new`, JSON.stringify({ entries, shownId, disposing }), { mode: 0o600 })
    renameSync(`${file}.new`, file)
  } catch {
    // Ignore errors, as from a full disk: they only cause the side chats to appear as ordinary threads after
    // the next start.
  }
}
