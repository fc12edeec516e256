import * as z from 'zod'
import { canonicalJson } from '../../renderer/contracts/helpers/canonicalJson.ts'
import { MemoryEntrySchema, type MemoryEntry } from '../../renderer/contracts/records/extensions/memory.ts'

/*
 * The format in which hosts exchange their memories, and the rule for which of two versions of a note wins.
 */

const MAX_RECORDS = 20_000
export const MAX_NOTE_LENGTH = 20_000

const NoteSchema = MemoryEntrySchema.omit({ id: true, projectId: true, updatedAt: true }).extend({
  summary: z.string().max(MAX_NOTE_LENGTH),
  body: z.string().max(MAX_NOTE_LENGTH),
})

const SharedMemorySchema = z.object({
  id: z.string().min(1).max(128),
  updatedAt: z.iso.datetime(),
  /** Undefined if the note was deleted. Deletions are kept, or another host would restore the note. */
  note: NoteSchema.optional(),
  /** Identifies the repository of a project's note, because each host has its own id for the project. */
  repoKey: z.string().min(1).max(1000).optional(),
})
export type SharedMemory = z.infer<typeof SharedMemorySchema>

export const MemoryStateSchema = z.object({
  version: z.literal(1),
  memories: z.array(SharedMemorySchema).max(MAX_RECORDS),
})
export type MemoryState = z.infer<typeof MemoryStateSchema>

export type StoredMemory = SharedMemory & {
  projectId?: string | null
  /**
   * The folder of the note's project, which was removed. If the project is added again, the folder identifies
   * it, because its id is new.
   */
  formerPath?: string
}

/** Maps the ids of this host's projects to keys by which other hosts recognize the same repositories. */
export type ProjectRepoKeys = Readonly<Record<string, string>>

/**
 * Whether the user has written the note, in which case agents must not change it. Notes that were learned
 * quote the user's message.
 */
export const isWrittenByUser = ({ quote }: { quote?: string | undefined }): boolean => !quote

export function toEntry({ id, note, projectId = null, updatedAt }: StoredMemory): MemoryEntry | undefined {
  // Earlier versions locked only notes that the user had edited, so also check who has written the note.
  return (
    note && { id, ...note, lockedByUser: note.lockedByUser || isWrittenByUser(note), projectId, updatedAt }
  )
}

/**
 * Converts a note for other hosts. Leaves out notes of projects without a repository, because other hosts
 * couldn't find their project.
 */
export function toShared(memory: StoredMemory, repoKeys: ProjectRepoKeys): SharedMemory | undefined {
  const { projectId, formerPath: _formerPath, ...shared } = memory
  if (shared.note?.scope !== 'project') return shared
  const repoKey = (projectId && repoKeys[projectId]) || shared.repoKey
  return repoKey ? { ...shared, repoKey } : undefined
}

/**
 * Decides which version of a note to keep. All hosts must choose the same one, even if both were changed at
 * the same moment.
 */
export function isNewer(a: SharedMemory, b: SharedMemory): boolean {
  const [at, before] = [Date.parse(a.updatedAt), Date.parse(b.updatedAt)]
  return at === before ? canonicalJson(a) > canonicalJson(b) : at > before
}
