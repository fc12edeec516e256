import * as z from 'zod'
import { canonicalJson } from '../../renderer/contracts/helpers/canonicalJson.ts'
import { MemoryEntrySchema, type MemoryEntry } from '../../renderer/contracts/records/extensions/memory.ts'

/* What hosts tell each other of their memories, and which of two versions of a note holds. */

const MAX_RECORDS = 20_000
export const MAX_NOTE_LENGTH = 20_000

const NoteSchema = MemoryEntrySchema.omit({ id: true, projectId: true, updatedAt: true }).extend({
  summary: z.string().max(MAX_NOTE_LENGTH),
  body: z.string().max(MAX_NOTE_LENGTH),
})

const SharedMemorySchema = z.object({
  id: z.string().min(1).max(128),
  updatedAt: z.iso.datetime(),
  /** None: the note was deleted. That is remembered, or another host would bring it back. */
  note: NoteSchema.optional(),
  /** Of a project's note: its repository, since each host has an id of its own for the project. */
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
  /** The folder of its project, which was removed. Added again, the project has another id. */
  formerPath?: string
}

/** Project ids of this host to the keys of their repositories. */
export type ProjectRepoKeys = Readonly<Record<string, string>>

/** What was learned names the words that say so. All else the user has written, which is not for an agent to change. */
export const isTyped = ({ quote }: { quote?: string | undefined }): boolean => !quote

export function toEntry({ id, note, projectId = null, updatedAt }: StoredMemory): MemoryEntry | undefined {
  // Earlier versions locked only what was edited.
  return note && { id, ...note, lockedByUser: note.lockedByUser || isTyped(note), projectId, updatedAt }
}

/** Nothing of a project that only this host could recognise. */
export function toShared(memory: StoredMemory, repoKeys: ProjectRepoKeys): SharedMemory | undefined {
  const { projectId, formerPath: _formerPath, ...shared } = memory
  if (shared.note?.scope !== 'project') return shared
  const repoKey = (projectId && repoKeys[projectId]) || shared.repoKey
  return repoKey ? { ...shared, repoKey } : undefined
}

/** All hosts must come to the same answer, also for two changes of the same moment. */
export function isNewer(a: SharedMemory, b: SharedMemory): boolean {
  const [at, before] = [Date.parse(a.updatedAt), Date.parse(b.updatedAt)]
  return at === before ? canonicalJson(a) > canonicalJson(b) : at > before
}
