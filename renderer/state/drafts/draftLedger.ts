import type { DraftOwnerKind } from '../app/env.ts'
import { type DraftContent, emptyDraft, listDraftAssetPaths, mergeDraftContent } from './draftContent.ts'
import {
  type ComposerDraftRecord,
  type DraftIdentity,
  draftRecordName,
  draftRecordText,
  holdsTextOf,
  parseDraftOwner,
  parseDraftRecord,
  RECORD_PREFIX,
} from './draftRecord.ts'
import type { DraftStorage, ComposerDraftJournalEntry } from './draftStorage.ts'
import { reconcileDraft } from './reconcileDraft.ts'

/**
 * The version of a draft on which this window's unwritten changes are based, and the same version in the
 * storage format.
 */
type Shown = { record: ComposerDraftRecord | null; text: string | null }
/** A null record stands for a removal. */
type PendingWrite = { record: ComposerDraftRecord | null; origin?: Origin | undefined }
/**
 * Where a draft was found that isn't stored as a record yet: in a journal, or in the former format. Another
 * window may find it too, and store it first. `isOpen` returns false then.
 */
type Origin = { record: ComposerDraftRecord | null; isOpen: () => boolean; close: () => void }

const nothingShown: Shown = { record: null, text: null }

/**
 * Tracks the drafts of one window: what its composers show, and what it has yet to write. Every write is
 * merged with the changes that other windows have stored. All methods are synchronous. Callers of those that
 * write drafts hold the lock that the windows share, if there is one.
 */
export class DraftLedger {
  readonly #storage: DraftStorage
  readonly #newId: () => string
  readonly #shown = new Map<string, Shown>()
  readonly #pending = new Map<string, PendingWrite>()
  /**
   * The kinds of drafts (of projects or threads) that were loaded into composers. If another window begins a
   * draft of such a kind later, this window acts as if there were none, until `open` reads it.
   */
  readonly #loadedKinds = new Set<DraftOwnerKind>()
  readonly #writtenAs = new WeakMap<ComposerDraftRecord, ComposerDraftRecord>()
  readonly #windowId: string
  readonly #onPending: () => void

  constructor(storage: DraftStorage, newId: () => string, onPending: () => void) {
    this.#storage = storage
    this.#newId = newId
    this.#windowId = newId()
    this.#onPending = onPending
  }

  get windowId(): string {
    return this.#windowId
  }

  get pendingNames(): string[] {
    return [...this.#pending.keys()]
  }

  pendingRecord(name: string): ComposerDraftRecord | null | undefined {
    return this.#pending.get(name)?.record
  }

  /** Notes a pending change in the journal, in case this window closes before writing it. */
  note(name: string): void {
    const pending = this.#pending.get(name)
    // Skip a draft that this window has only found in another window's journal or in the former format, and
    // hasn't changed since. It is still stored there.
    if (!pending || pending.record === pending.origin?.record) return
    this.#storage.writeJournal(this.#windowId, name, this.#shown.get(name)?.text ?? null, pending.record)
  }

  /**
   * Returns the draft as this window's composer shows it, including changes that aren't written yet. The
   * composer's next change builds on this.
   */
  current(kind: DraftOwnerKind, ownerId: string): ComposerDraftRecord | null {
    const name = draftRecordName(kind, ownerId)
    const known = this.#pending.get(name) ?? this.#shown.get(name)
    if (known) return known.record
    return this.#loadedKinds.has(kind) ? null : this.open(name)
  }

  /** Returns the draft without recording that a composer shows this version of it. */
  peek(kind: DraftOwnerKind, ownerId: string): ComposerDraftRecord | null {
    const name = draftRecordName(kind, ownerId)
    const known = this.#pending.get(name) ?? this.#shown.get(name)
    return known ? known.record : parseDraftRecord(this.#storage.read(name))
  }

  /**
   * Returns the draft, including what another window has stored since. Doesn't record that a composer shows
   * this version of it.
   */
  latest(kind: DraftOwnerKind, ownerId: string): ComposerDraftRecord | null {
    const name = draftRecordName(kind, ownerId)
    return this.isBehind(name) ? parseDraftRecord(this.#storage.read(name)) : this.peek(kind, ownerId)
  }

  /**
   * Returns the drafts of all projects, or those of all threads. The first call also records that composers
   * now show these versions, so that later changes by other windows can be detected.
   */
  load(kind: DraftOwnerKind): Map<string, DraftContent> {
    const journal = this.#storage.readJournal()
    const isFirst = !this.#loadedKinds.has(kind)
    const drafts = new Map<string, DraftContent>()
    for (const ownerId of this.#listOwnerIds(kind, journal)) {
      const name = draftRecordName(kind, ownerId)
      const isKnown = this.#pending.has(name) || this.#shown.has(name)
      const record = isFirst && !isKnown ? this.open(name, journal) : this.peek(kind, ownerId)
      if (record) drafts.set(ownerId, record.content)
    }
    this.#loadedKinds.add(kind)
    return drafts
  }

  /** Lists the contents of all drafts, to find out which attached files are still needed. */
  listContents(): DraftContent[] {
    const journal = this.#storage.readJournal()
    return (['project', 'thread'] as const).flatMap((kind) =>
      [...this.#listOwnerIds(kind, journal)].flatMap((ownerId) => {
        const draft = this.peek(kind, ownerId) ?? this.#storage.readOldDraft(draftRecordName(kind, ownerId))
        return draft?.content ?? []
      }),
    )
  }

  /** Reads a draft from storage, for its composer to show. */
  open(name: string, journal = this.#storage.readJournal()): ComposerDraftRecord | null {
    this.#pending.delete(name)
    const text = this.#storage.read(name)
    const record = parseDraftRecord(text)
    this.#shown.set(name, { record, text })
    const origin =
      this.#findInJournal(name, text, journal) ?? (text === null ? this.#findOldDraft(name) : null)
    if (!origin) return record
    this.#await(name, { record: origin.record, origin })
    return origin.record
  }

  /**
   * Whether another window has changed the draft since this window read it. False if this window has a
   * pending change.
   */
  isBehind(name: string): boolean {
    return !this.#pending.has(name) && this.#storage.read(name) !== (this.#shown.get(name)?.text ?? null)
  }

  put(name: string, record: ComposerDraftRecord | null): void {
    this.#await(name, { record, origin: this.#pending.get(name)?.origin })
  }

  /** Writes the pending change of a draft. Returns the copies of files that the draft no longer needs. */
  apply(name: string): string[] {
    const pending = this.#pending.get(name)
    if (!pending) return []
    const { record, origin } = pending
    let shown = this.#shown.get(name) ?? nothingShown
    if (origin && !origin.isOpen()) {
      // Another window has found and stored the same draft, and may even have sent it. So continue from the
      // text that it has stored.
      shown = { record: origin.record, text: draftRecordText(origin.record) }
      if (record === origin.record) {
        this.#settle(name, shown)
        return []
      }
    }
    const storedText = this.#storage.read(name)
    const stored = this.#readStored(storedText)
    const isUnchanged = storedText === shown.text || storedText === draftRecordText(record)
    const result = isUnchanged ? record : reconcileDraft(shown.record, stored, record, this.#newId)
    const text = draftRecordText(result)
    if (text !== storedText) this.#storage.write(name, text)

    // The composer keeps showing its own text, even if another window's text was stored.
    const nowShown = record && { ...(result ?? record), content: record.content }
    if (record && nowShown) this.#writtenAs.set(record, nowShown)
    this.#settle(name, { record: nowShown, text: draftRecordText(nowShown) })
    origin?.close()
    this.#dropJournalEntries(name, (entry) => entry.base === storedText && isSameRecord(entry.record, result))
    this.#markMigrated(name, result, stored)
    return listAbandonedAssets(stored, result)
  }

  /**
   * Returns this record with the id and revision under which it was finally stored. These may be new, because
   * a write is merged with the changes of other windows.
   */
  writtenAs(record: ComposerDraftRecord): ComposerDraftRecord {
    return this.#writtenAs.get(record) ?? record
  }

  /**
   * Removes a draft whose text was sent, unless the user has changed the text after sending it. Returns
   * whether it was removed.
   */
  removeSent(name: string, sent: DraftIdentity): boolean {
    const pending = this.#pending.get(name)
    const stored = parseDraftRecord(this.#storage.read(name))
    const latest = pending ? pending.record : stored
    if (!latest || !holdsTextOf(latest, sent)) return false
    if (stored && holdsTextOf(stored, sent)) {
      this.#markMigrated(name, stored)
      this.#storage.write(name, draftRecordText(withoutText(latest, sent)))
    }
    this.#dropJournalEntries(name, ({ record }) => Boolean(record && holdsTextOf(record, sent)))
    const rest = this.#storage.read(name)
    const isOurs = !stored || holdsTextOf(stored, sent)
    this.#settle(name, isOurs ? { record: parseDraftRecord(rest), text: rest } : nothingShown)
    return true
  }

  /**
   * Merges this window's text with that of another window into one draft, so that neither is lost. Returns
   * null if there was nothing to merge.
   */
  merge(name: string): DraftContent | null {
    const known = this.#pending.get(name) ?? this.#shown.get(name)
    if (!known?.record) return null
    const storedText = this.#storage.read(name)
    const stored = this.#readStored(storedText)
    const ours = known.record
    const isChanged = storedText !== (this.#shown.get(name)?.text ?? null)
    const content = isChanged && stored ? mergeDraftContent(ours.content, stored.content) : ours.content
    const record: ComposerDraftRecord = isChanged
      ? {
          ...withoutContentRevision(ours),
          draftId: this.#newId(),
          revision: Math.max(ours.revision, stored?.revision ?? 0) + 1,
          content,
        }
      : ours
    const text = draftRecordText(record)
    this.#storage.write(name, text)
    this.#settle(name, { record, text })
    this.#dropJournalEntries(
      name,
      (entry) => isSameRecord(entry.record, ours) || isSameRecord(entry.record, stored),
    )
    return isChanged ? content : null
  }

  /**
   * Applies a journal entry that a closed window has left. Returns what to do with the entry:
   * - `done`: drop it.
   * - `keep`: this version can't read it, or this window is about to write the same draft.
   * - `recover`: offer its text to the user, because the draft was changed after the entry was made.
   */
  replay({ name, base, record }: ComposerDraftJournalEntry): 'done' | 'keep' | 'recover' {
    const pending = this.#pending.get(name)
    if (record === undefined || (pending && isSameRecord(record, pending.record))) return 'keep'
    const storedText = this.#storage.read(name)
    const stored = parseDraftRecord(storedText)
    if (record === null) {
      if (storedText !== null && !stored) return 'keep'
      if (storedText !== base) return 'done'
      this.#markMigrated(name, stored)
      this.#storage.write(name, null)
      if (pending) this.#shown.set(name, nothingShown)
      else this.#settle(name, nothingShown)
      return 'done'
    }
    const text = draftRecordText(record)
    if (storedText === text) {
      if (!pending) this.#shown.delete(name)
      return 'done'
    }
    if (storedText !== base || pending) return 'recover'
    this.#storage.write(name, text)
    this.#settle(name, { record, text })
    return 'done'
  }

  /** Forgets which drafts are loaded. The composers must load them again afterwards. */
  expectReload(): void {
    this.#loadedKinds.clear()
  }

  #await(name: string, write: PendingWrite): void {
    this.#pending.set(name, write)
    this.#onPending()
  }

  #settle(name: string, shown: Shown): void {
    this.#pending.delete(name)
    this.#shown.set(name, shown)
    this.#storage.dropJournal(this.#windowId, name)
  }

  /**
   * Finds the unwritten text that a closed window has left in its journal. Ignores it if the stored draft was
   * changed after the text was noted.
   */
  #findInJournal(
    name: string,
    base: string | null,
    journal: readonly ComposerDraftJournalEntry[],
  ): Origin | null {
    for (const entry of journal) {
      if (entry.name !== name || entry.base !== base || entry.record === undefined) continue
      return {
        record: entry.record,
        isOpen: () => this.#storage.hasJournalEntry(entry),
        close: () => this.#storage.dropJournalEntry(entry),
      }
    }
    return null
  }

  #findOldDraft(name: string): Origin | null {
    const old = this.#storage.readOldDraft(name)
    if (!old) return null
    const { content, fingerprint } = old
    return {
      record: {
        formatVersion: 2,
        draftId: this.#newId(),
        revision: 0,
        content,
        legacyFingerprint: fingerprint,
      },
      isOpen: () => this.#storage.readOldDraft(name) !== null,
      close: () => this.#storage.markMigrated(name, fingerprint),
    }
  }

  #readStored(text: string | null): ComposerDraftRecord | null {
    const record = parseDraftRecord(text)
    if (text !== null && !record) throw new Error('Unsupported composer draft version.')
    return record
  }

  #listOwnerIds(kind: DraftOwnerKind, journal: readonly ComposerDraftJournalEntry[]): Set<string> {
    const names = [...this.#pending.keys(), ...journal.map(({ name }) => name)]
    const noted = names.flatMap((name) => {
      const owner = parseDraftOwner(name.slice(RECORD_PREFIX.length))
      return owner?.kind === kind ? owner.ownerId : []
    })
    return new Set([...this.#storage.listOwnerIds(kind), ...noted])
  }

  #dropJournalEntries(name: string, isDone: (entry: ComposerDraftJournalEntry) => boolean): void {
    for (const entry of this.#storage.readJournal()) {
      if (entry.name === name && isDone(entry)) this.#storage.dropJournalEntry(entry)
    }
  }

  /** Keeps a draft in the former format from reappearing after the record that replaced it is removed. */
  #markMigrated(name: string, ...records: (ComposerDraftRecord | null)[]): void {
    const fingerprint = records.find((record) => record?.legacyFingerprint)?.legacyFingerprint
    if (fingerprint) this.#storage.markMigrated(name, fingerprint)
  }
}

/**
 * Returns what remains of a sent draft: an agent and model that the user has selected after sending it, or
 * null.
 */
function withoutText(record: ComposerDraftRecord, sent: DraftIdentity): ComposerDraftRecord | null {
  if (!record.selection || record.revision === sent.revision) return null
  return { ...withoutContentRevision(record), revision: record.revision + 1, content: emptyDraft }
}

function withoutContentRevision(record: ComposerDraftRecord): ComposerDraftRecord {
  const { contentRevision: _revision, ...rest } = record
  return rest
}

function isSameRecord(a: ComposerDraftRecord | null | undefined, b: ComposerDraftRecord | null): boolean {
  return a !== undefined && draftRecordText(a) === draftRecordText(b)
}

function listAbandonedAssets(
  before: ComposerDraftRecord | null,
  after: ComposerDraftRecord | null,
): string[] {
  const needed = new Set(after ? listDraftAssetPaths(after.content) : [])
  return before ? listDraftAssetPaths(before.content).filter((path) => !needed.has(path)) : []
}
