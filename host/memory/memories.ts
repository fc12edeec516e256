import { randomUUID } from 'node:crypto'
import type { MemoryCommand, MemoryEntry } from '../../renderer/contracts/records/extensions/memory.ts'
import { HostError, notFound } from '../http/hostError.ts'
import type { Store } from '../store/openStore.ts'
import {
  isNewer,
  isTyped,
  MAX_NOTE_LENGTH,
  type MemoryState,
  type ProjectRepoKeys,
  type StoredMemory,
  toEntry,
  toShared,
} from './memoryState.ts'

/** A host that was away for longer may bring deleted notes back. */
const KEEP_DELETIONS_MS = 365 * 24 * 3_600_000
const oldestDeletion = () => new Date(Date.now() - KEEP_DELETIONS_MS).toISOString()

export type MemoryDraft = Extract<MemoryCommand, { action: 'save' }>['entry']

/** What agents of this host remember. It keeps nothing itself, so any module may make one of its own. */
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

  /** Later than what it replaces, also when another host's clock is ahead. */
  const timeAfter = (before: StoredMemory | undefined) =>
    new Date(Math.max(Date.now(), before ? Date.parse(before.updatedAt) + 1 : 0)).toISOString()

  return {
    /** With a project, also what holds everywhere. Pinned ones first, then the newest. */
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
        throw new HostError(
          413,
          'memory_too_long',
          'This is too long to be remembered. Keep to what matters.',
        )
      const isChanged = before !== undefined && before.note?.body !== note.body
      const lockedByUser = before?.note?.lockedByUser || isChanged || isTyped(note)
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

    /** A project's notes wait for it after it was removed. */
    leaveProject(projectId: string, formerPath: string): void {
      for (const memory of all()) if (memory.projectId === projectId) write({ ...memory, formerPath })
    },
    joinProject(projectId: string, path: string): void {
      for (const { formerPath, ...memory } of all()) if (formerPath === path) write({ ...memory, projectId })
    },

    remove(id: string): void {
      const before = find(id)
      if (!before?.note) throw notFound('This memory is gone already.')
      store
        .prepare("DELETE FROM memories WHERE record ->> 'note' IS NULL AND record ->> 'updatedAt' < ?")
        .run(oldestDeletion())
      write({ id, updatedAt: timeAfter(before) })
    },

    exportState(repoKeys: ProjectRepoKeys): MemoryState {
      return { version: 1, memories: all().flatMap((memory) => toShared(memory, repoKeys) ?? []) }
    },

    /** Takes over what is newer there. Answers whether anything was. */
    merge({ memories }: MemoryState, repoKeys: ProjectRepoKeys): boolean {
      const projectIds = new Map(Object.entries(repoKeys).map(([id, repoKey]) => [repoKey, id]))
      return store.transaction(() => {
        const news = memories.filter((memory) => {
          const own = find(memory.id)
          // Of a host that still keeps what all others have forgotten.
          if (!own && !memory.note && memory.updatedAt < oldestDeletion()) return false
          const shared = own && (toShared(own, repoKeys) ?? own)
          return !shared || isNewer(memory, shared)
        })
        for (const memory of news) {
          const { projectId: own, formerPath } = find(memory.id) ?? {}
          // Of two clones of a repository a note stays with the one that it was written in.
          const isSamePlace = own && repoKeys[own] === memory.repoKey
          const projectId = isSamePlace ? own : (projectIds.get(memory.repoKey ?? '') ?? own ?? null)
          const place = { projectId, ...(formerPath && projectId === own && { formerPath }) }
          write({ ...memory, ...(memory.note?.scope === 'project' && place) })
        }
        // Its project may have come here only after the note.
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

    /** The notes as they are, to be put back later. */
    copyOf: (ids: readonly string[]) => ids.flatMap((id) => find(id) ?? []),
    restore: (copies: readonly StoredMemory[]) =>
      store.transaction(() => {
        for (const copy of copies) write({ ...copy, updatedAt: timeAfter(find(copy.id)) })
      }),
  }
}

/** Clients know the projects of other hosts by such ids. Earlier ones had notes filed under them here. */
const isOfAnotherHost = (projectId: string) => projectId.startsWith('remote:')

export type Memories = ReturnType<typeof createMemories>
