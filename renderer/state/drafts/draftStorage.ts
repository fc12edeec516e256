import { parseJson } from '../../contracts/helpers/parseJson.ts'
import { isStorageQuotaError, reclaimStorageSpace } from '../../contracts/settings/storedValues.ts'
import type { DraftOwnerKind } from '../app/env.ts'
import { textFingerprint } from '../persistence/textFingerprint.ts'
import { listStorageKeys } from '../storageKeys.ts'
import { type DraftContent, DraftContentSchema } from './draftContent.ts'
import {
  type ComposerDraftRecord,
  ComposerDraftRecordSchema,
  parseDraftOwner,
  RECORD_PREFIX,
} from './draftRecord.ts'

const OLD_PREFIX = 'quorvane-composer-draft-v1:'
const MIGRATED_PREFIX = 'quorvane-composer-draft-migration-v2:'
const JOURNAL_PREFIX = 'quorvane-composer-draft-journal-v1:'

/** A change that a window is about to write. It is noted in case the window closes before that. */
export type ComposerDraftJournalEntry = {
  key: string
  text: string
  name: string
  /** The stored text that the write replaces. */
  base: string | null
  /** Null for a removal, undefined for a record that this version can't read. */
  record: ComposerDraftRecord | null | undefined
}

/** The drafts in web storage, which all windows of a browser share. */
export function createDraftStorage(storage: Storage) {
  const suffix = (name: string) => name.slice(RECORD_PREFIX.length)

  return {
    read: (name: string): string | null => storage.getItem(name),

    write(name: string, text: string | null): void {
      if (text === null) storage.removeItem(name)
      else storage.setItem(name, text)
    },

    listRecordNames: (): string[] => listStorageKeys(storage, RECORD_PREFIX),

    listOwnerIds(kind: DraftOwnerKind): string[] {
      return [RECORD_PREFIX, OLD_PREFIX].flatMap((prefix) =>
        listStorageKeys(storage, prefix).flatMap((key) => {
          const owner = parseDraftOwner(key.slice(prefix.length))
          return owner?.kind === kind ? owner.ownerId : []
        }),
      )
    },

    /** Returns a draft in the former format that hasn't been migrated yet. Its text is left in place. */
    readOldDraft(name: string): { content: DraftContent; fingerprint: string } | null {
      const text = storage.getItem(OLD_PREFIX + suffix(name))
      if (text === null) return null
      const fingerprint = textFingerprint(text)
      if (storage.getItem(MIGRATED_PREFIX + suffix(name)) === fingerprint) return null
      const content = DraftContentSchema.safeParse(parseJson(text)).data
      return content ? { content, fingerprint } : null
    },

    markMigrated(name: string, fingerprint: string): void {
      storage.setItem(MIGRATED_PREFIX + suffix(name), fingerprint)
    },

    readJournal: (): ComposerDraftJournalEntry[] =>
      listStorageKeys(storage, JOURNAL_PREFIX).flatMap(
        (key) => parseJournalEntry(key, storage.getItem(key)) ?? [],
      ),

    isJournalReadable: (): boolean =>
      listStorageKeys(storage, JOURNAL_PREFIX).every((key) => {
        const entry = parseJournalEntry(key, storage.getItem(key))
        return entry !== null && entry.record !== undefined
      }),

    writeJournal(
      windowId: string,
      name: string,
      base: string | null,
      record: ComposerDraftRecord | null,
    ): void {
      const entry = { formatVersion: 1, name, base, record }
      storage.setItem(journalKey(windowId, name), JSON.stringify(entry))
    },

    dropJournal: (windowId: string, name: string): void => storage.removeItem(journalKey(windowId, name)),

    /** Removes a journal entry, unless its window has updated the entry since it was read. */
    dropJournalEntry({ key, text }: ComposerDraftJournalEntry): void {
      if (storage.getItem(key) === text) storage.removeItem(key)
    },

    hasJournalEntry: ({ key, text }: ComposerDraftJournalEntry): boolean => storage.getItem(key) === text,
  }
}

export type DraftStorage = ReturnType<typeof createDraftStorage>

/** Runs a write. If storage is full, clears caches to make room and retries once. */
export function withStorageSpace(name: string, record: ComposerDraftRecord | null, write: () => void): void {
  try {
    write()
  } catch (error) {
    const size = name.length + JSON.stringify(record).length
    if (!isStorageQuotaError(error) || reclaimStorageSpace(Math.max(size * 4, 65_536)) === 0) throw error
    write()
  }
}

function journalKey(windowId: string, name: string): string {
  return `${JOURNAL_PREFIX}${windowId}:${name}`
}

function parseJournalEntry(key: string, text: string | null): ComposerDraftJournalEntry | null {
  const entry = (text === null ? null : parseJson(text)) as Partial<
    ComposerDraftJournalEntry & { formatVersion: 1 }
  > | null
  if (!entry || entry.formatVersion !== 1 || text === null) return null
  const { name, base, record } = entry
  const hasBase = base === null || typeof base === 'string'
  if (typeof name !== 'string' || !hasBase || record === undefined) return null
  return { key, text, name, base, record: record && ComposerDraftRecordSchema.safeParse(record).data }
}
