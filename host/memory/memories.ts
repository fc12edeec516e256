import { randomUUID } from 'node:crypto'
import type { MemoryCommand, MemoryEntry } from '../../renderer/contracts/records/extensions/memory.ts'
import { HostError, notFound } from '../http/hostError.ts'
import type { Store } from '../store/openStore.ts'
import {
  isNewer,
  isWrittenByUser,
  MAX_NOTE_LENGTH,
  type MemoryState,
  type ProjectRepoKeys,
  type StoredMemory,
  toEntry,
  toShared,
} from './memoryState.ts'

/** How long deletions are remembered. A host that was offline for longer may restore deleted notes. */
const KEEP_DELETIONS_MS = 365 * 24 * 3_600_000
const oldestDeletion = () => new Date(Date.now() - KEEP_DELETIONS_MS).toISOString()

export type MemoryDraft = Extract<MemoryCommand, { action: 'save' }>['entry']

/** The notes for agents of this host. The object has no state of its own, so any module may create one. */
export function createMemories(store: Store) {
  const all = () =>
    store
      .prepare('SELECT record FROM memories')
      .all<{ record: string }>()
      .map(({ record }) => JSON.parse(record) as StoredMemory)

  function find(id: string): StoredMemory | undefined {
    const row = store.prepare('SELECT record FROM memories WHERE id = ?').get<{ record: string }>(id)
    return row && (JSON.parse(row.record) as StoredMemory)
  }

  function write(memory: StoredMemory): void {
    store
      .prepare(
        'INSERT INTO memories (id, record) VALUES (?, ?) ON CONFLICT (id) DO UPDATE SET record = excluded.record',
      )
      .run(memory.id, JSON.stringify(memory))
  }

  /** Returns a time after that of the replaced version, even if another host's clock is ahead. */
  const timeAfter = (before: StoredMemory | undefined) =>
    new Date(Math.max(Date.now(), before ? Date.parse(before.updatedAt) + 1 : 0)).toISOString()

  return {
    /**
     * Returns all notes, or only the global ones and those of one project. Pinned notes come first, then the
     * newest.
     */
    entries(projectId?: string): MemoryEntry[] {
      return all()
        .flatMap((memory) => toEntry(memory) ?? [])
        .filter((entry) => !projectId || entry.scope === 'global' || entry.projectId === projectId)
        .toSorted(
          (a, b) => Number(b.pinned) - Number(a.pinned) || Date.parse(b.updatedAt) - Date.parse(a.updatedAt),
        )
    },

    save({ id = randomUUID(), projectId = null, ...note }: MemoryDraft): void {
      const before = find(id)
      if (!note.summary.trim()) throw new HostError(422, 'memory_empty', 'A memory needs a text.')
      if (Math.max(note.summary.length, note.body.length) > MAX_NOTE_LENGTH)
        throw new HostError(413, 'memory_too_long', 'This is too long for a memory. Keep only what matters.')
      const isChanged = before !== undefined && before.note?.body !== note.body
      const lockedByUser = before?.note?.lockedByUser || isChanged || isWrittenByUser(note)
      const { repoKey, formerPath } = before ?? {}
      write({
        ...(repoKey && { repoKey }),
        ...(formerPath && projectId === before?.projectId && { formerPath }),
        id,
        projectId: note.scope === 'project' ? projectId : null,
        note: { ...note, lockedByUser },
        updatedAt: timeAfter(before),
      })
    },

    /** When a project is removed, its notes are kept in case it is added again. */
    leaveProject(projectId: string, formerPath: string): void {
      for (const memory of all()) if (memory.projectId === projectId) write({ ...memory, formerPath })
    },
    joinProject(projectId: string, path: string): void {
      for (const { formerPath, ...memory } of all()) if (formerPath === path) write({ ...memory, projectId })
    },

    remove(id: string): void {
      const before = find(id)
      if (!before?.note) throw notFound('This memory no longer exists.')
      store
        .prepare("DELETE FROM memories WHERE record ->> 'note' IS NULL AND record ->> 'updatedAt' < ?")
        .run(oldestDeletion())
      write({ id, updatedAt: timeAfter(before) })
    },

    exportState(repoKeys: ProjectRepoKeys): MemoryState {
      return { version: 1, memories: all().flatMap((memory) => toShared(memory, repoKeys) ?? []) }
    },

    /** Merges newer notes from another host. Returns whether there were any. */
    merge({ memories }: MemoryState, repoKeys: ProjectRepoKeys): boolean {
      const projectIds = new Map(Object.entries(repoKeys).map(([id, repoKey]) => [repoKey, id]))
      return store.transaction(() => {
        const news = memories.filter((memory) => {
          const own = find(memory.id)
          // Ignore old deletions that the other host still lists, but this one has already forgotten.
          if (!own && !memory.note && memory.updatedAt < oldestDeletion()) return false
          const shared = own && (toShared(own, repoKeys) ?? own)
          return !shared || isNewer(memory, shared)
        })
        for (const memory of news) {
          const { projectId: own, formerPath } = find(memory.id) ?? {}
          // If the user has two clones of a repository here, a note stays with the project in which it was
          // written.
          const isSamePlace = own && repoKeys[own] === memory.repoKey
          const projectId = isSamePlace ? own : (projectIds.get(memory.repoKey ?? '') ?? own ?? null)
          const place = { projectId, ...(formerPath && projectId === own && { formerPath }) }
          write({ ...memory, ...(memory.note?.scope === 'project' && place) })
        }
        // Some notes may have arrived before their project was added to this host. Assign them to it now.
        for (const { formerPath, ...memory } of all()) {
          const projectId = projectIds.get(memory.repoKey ?? '')
          const isHomeless =
            memory.note?.scope === 'project' &&
            (!memory.projectId || formerPath || isOfAnotherHost(memory.projectId))
          if (projectId && isHomeless) write({ ...memory, projectId })
        }
        return news.length > 0
      })
    },

    /** Returns copies of the notes, to restore them later. */
    copyOf: (ids: readonly string[]) => ids.flatMap((id) => find(id) ?? []),
    restore: (copies: readonly StoredMemory[]) =>
      store.transaction(() => {
        for (const copy of copies) write({ ...copy, updatedAt: timeAfter(find(copy.id)) })
      }),
  }
}

/**
 * Whether the id stands for a project of another host. Earlier versions of the client stored notes under such
 * ids here.
 */
const isOfAnotherHost = (projectId: string) => projectId.startsWith('remote:')

export type Memories = ReturnType<typeof createMemories>
