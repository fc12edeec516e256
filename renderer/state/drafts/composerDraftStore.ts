import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { type DraftSelection, DraftSelectionSchema } from '../../contracts/records/threads/threadConfig.ts'
import type { ComposerDrafts, DraftOwnerKind } from '../app/env.ts'
import type { ClientDraftDatabase, SubmissionWriter } from './clientDraftDatabase.ts'
import {
  type DraftContent,
  DraftContentSchema,
  emptyDraft,
  listDraftAssetPaths,
  toPersistedAttachments,
} from './draftContent.ts'
import { DraftLedger } from './draftLedger.ts'
import {
  type ComposerDraftRecord,
  type DraftCheckpoint,
  type DraftIdentity,
  draftRecordName,
  failedCheckpoint,
  isSameDraft,
  parseDraftRecord,
} from './draftRecord.ts'
import {
  createDraftStorage,
  type DraftStorage,
  type ComposerDraftJournalEntry,
  withStorageSpace,
} from './draftStorage.ts'
import { DraftConflictError } from './reconcileDraft.ts'

const FLUSH_DELAY_MS = 250
/** Writing a longer text takes too long to do between two keystrokes, so it waits for a pause in typing. */
const LONG_TEXT = 100_000
const TYPING_PAUSE_MS = 1500

type Options = {
  storage: Storage
  database: () => ClientDraftDatabase | null
  newId: () => string
  /** Called when drafts can't be saved. Not called again until a save has succeeded. */
  onSaveFailure: () => void
}

/**
 * Keeps unsent text across reloads and crashes, even when several windows edit the same drafts. Changes are
 * collected for a moment, noted in a journal, and then written under a lock that all windows share.
 */
export class ComposerDraftStore implements ComposerDrafts {
  readonly #options: Options
  readonly #storage: DraftStorage
  readonly #ledger: DraftLedger
  readonly #transfers = new Map<string, DraftIdentity>()
  /**
   * Ids of drafts that couldn't be written. Each has a copy in the database, from which the user can restore
   * it.
   */
  readonly #rescued = new Set<string>()
  #database: ClientDraftDatabase | null = null
  #stopListeningForHide: (() => void) | undefined
  #flushTimer: ReturnType<typeof setTimeout> | undefined
  #flushDelay = FLUSH_DELAY_MS
  #runningFlush: Promise<void> | undefined
  #hasReportedFailure = false

  constructor(options: Options) {
    this.#options = options
    this.#storage = createDraftStorage(options.storage)
    this.#ledger = new DraftLedger(this.#storage, options.newId, () => this.#scheduleFlush())
    this.#connect()
  }

  /**
   * Returns the drafts of all projects, or those of all threads. The first call also records that composers
   * now show these versions, so that later changes by other windows can be detected.
   */
  load(kind: DraftOwnerKind): Record<string, DraftContent> {
    return Object.fromEntries(this.#ledger.load(kind))
  }

  refresh(kind: DraftOwnerKind, ownerId: string): void {
    this.#ledger.open(draftRecordName(kind, ownerId))
  }

  /**
   * Reads the draft again if another window has changed it. Does nothing if this window has a change that
   * isn't written yet. Returns whether the draft was read again.
   */
  catchUp(kind: DraftOwnerKind, ownerId: string): boolean {
    const isBehind = this.#ledger.isBehind(draftRecordName(kind, ownerId))
    if (isBehind) this.refresh(kind, ownerId)
    return isBehind
  }

  save(kind: DraftOwnerKind, ownerId: string, draft: DraftContent): void {
    const name = draftRecordName(kind, ownerId)
    const content = DraftContentSchema.parse({
      segments: draft.segments,
      attachments: toPersistedAttachments(draft.attachments),
    })
    const before = this.#ledger.current(kind, ownerId)
    const identity = this.#transfers.get(name)
    this.#transfers.delete(name)
    if (!identity && before && isSameDraft(before.content, content)) return
    const isLong = content.segments.some(
      (segment) => segment.kind === 'text' && segment.content.length > LONG_TEXT,
    )
    if (isLong) this.#stopTimer()
    this.#flushDelay = isLong ? TYPING_PAUSE_MS : FLUSH_DELAY_MS
    this.#ledger.put(name, { ...nextRecord(before, this.#options.newId), ...identity, content })
    this.#connect()?.abortAssetWrites(listDraftAssetPaths(content))
  }

  saveSelection(kind: DraftOwnerKind, ownerId: string, chosen: DraftSelection): void {
    const selection = DraftSelectionSchema.parse(chosen)
    const before = this.#ledger.current(kind, ownerId)
    if (before && JSON.stringify(before.selection) === JSON.stringify(selection)) return
    const contentRevision = before && (before.contentRevision ?? before.revision)
    this.#ledger.put(draftRecordName(kind, ownerId), {
      ...nextRecord(before, this.#options.newId),
      ...(contentRevision !== null && { contentRevision }),
      selection,
    })
  }

  remove(kind: DraftOwnerKind, ownerId: string, force = false): void {
    const name = draftRecordName(kind, ownerId)
    // When a project or thread is deleted, also delete its draft, even if the draft was begun in another
    // window.
    const before = this.#ledger.current(kind, ownerId) ?? (force ? this.#ledger.open(name) : null)
    if (before?.selection && !force) return this.save(kind, ownerId, emptyDraft)
    this.#transfers.delete(name)
    if (before) this.#ledger.put(name, null)
  }

  /** Call this before a draft moves to another project or thread, so that it keeps its id there. */
  transferIdentity(kind: DraftOwnerKind, fromOwnerId: string, toOwnerId: string): void {
    const from = this.#ledger.current(kind, fromOwnerId)
    if (!from) return
    const { draftId, revision } = from
    this.#transfers.set(draftRecordName(kind, toOwnerId), { draftId, revision: revision + 1 })
  }

  currentDraft(kind: DraftOwnerKind, ownerId: string): DraftContent | null {
    return this.#ledger.peek(kind, ownerId)?.content ?? null
  }

  /** Returns the draft, including what another window has stored since. */
  latestDraft(kind: DraftOwnerKind, ownerId: string): DraftContent | null {
    return this.#ledger.latest(kind, ownerId)?.content ?? null
  }

  currentIdentity(kind: DraftOwnerKind, ownerId: string): DraftIdentity | null {
    const record = this.#ledger.peek(kind, ownerId)
    return record && { draftId: record.draftId, revision: record.revision }
  }

  /** Returns the agent and model that the user has last selected for the draft, in any window. */
  selection(kind: DraftOwnerKind, ownerId: string): DraftSelection | null {
    return this.#ledger.latest(kind, ownerId)?.selection ?? null
  }

  /**
   * Writes pending changes. If the browser has a database, this waits for the lock that all windows share.
   * Otherwise there is no lock, and the changes are written immediately.
   */
  flush(): void {
    try {
      if (this.#connect()) {
        this.#writeJournal()
        this.flushRequired().catch(() => this.#reportFailure())
      } else {
        this.#apply(this.#ledger.pendingNames)
      }
    } catch {
      this.#reportFailure()
    }
  }

  flushRequired(): Promise<void> {
    this.#runningFlush ??= this.#flushAll().finally(() => {
      this.#runningFlush = undefined
    })
    return this.#runningFlush
  }

  async flushDraft(kind: DraftOwnerKind, ownerId: string): Promise<void> {
    const name = draftRecordName(kind, ownerId)
    await this.#runningFlush?.catch(() => undefined) // Failures of other drafts don't matter here.
    while (this.#ledger.pendingRecord(name) !== undefined) {
      await this.#withLock((putSubmission) => this.#apply([name], putSubmission))
    }
    if (this.#ledger.pendingNames.length === 0) this.#stopTimer()
  }

  /**
   * Saves a draft that is about to be sent. If another window has stored a different text, the draft can be
   * sent anyway: the other text stays stored, and this one is kept in the record of the submission.
   */
  async checkpoint(kind: DraftOwnerKind, ownerId: string, content: DraftContent): Promise<DraftCheckpoint> {
    this.save(kind, ownerId, content)
    const record = this.#ledger.current(kind, ownerId)
    if (!record) throw new Error('Composer draft could not be saved.')
    await this.flushDraft(kind, ownerId).catch((error: unknown) => {
      if (!(error instanceof DraftConflictError)) throw error
    })
    return { ...this.#ledger.writtenAs(record), kind, ownerId }
  }

  /**
   * Removes a draft after its host has accepted it. Returns false if the user has changed the text after
   * sending it.
   */
  async acknowledge(
    { kind, ownerId, ...sent }: DraftIdentity & { kind: DraftOwnerKind; ownerId: string },
    onRemoved?: () => void,
  ): Promise<boolean> {
    // Remove the draft even if later changes can't be written, because it was sent.
    await this.flushDraft(kind, ownerId).catch(() => undefined)
    let isRemoved = false
    await this.#withLock(() => {
      isRemoved = this.#ledger.removeSent(draftRecordName(kind, ownerId), sent)
      if (isRemoved) onRemoved?.()
    })
    if (isRemoved) this.#discardRescued(sent.draftId)
    return isRemoved
  }

  /** Merges a draft that couldn't be written with the stored one that it conflicts with. */
  async recover(
    kind: DraftOwnerKind,
    ownerId: string,
    onMerged: (content: DraftContent) => void,
  ): Promise<void> {
    const name = draftRecordName(kind, ownerId)
    await this.#runningFlush?.catch(() => undefined) // The failure is what gets recovered here.
    await this.#withLock(() => {
      const merged = this.#ledger.merge(name)
      if (merged) onMerged(merged)
    })
    await this.flushDraft(kind, ownerId)
  }

  /**
   * Saves drafts that were only noted in a window's journal when the window closed or crashed. Composers must
   * load their drafts again afterwards.
   */
  async recoverJournals(): Promise<void> {
    const done: ComposerDraftJournalEntry[] = []
    await this.#withLock((putSubmission) => {
      for (const entry of this.#storage.readJournal()) {
        const outcome = this.#ledger.replay(entry)
        const { key, name, record } = entry
        const rescued = outcome === 'recover' && record && failedCheckpoint(`journal:${key}`, name, record)
        // Keep the journal entry if there is no database, because it is then the only copy of the text.
        if (outcome === 'keep' || (rescued && !putSubmission)) continue
        if (rescued) putSubmission?.(rescued)
        done.push(entry)
      }
      this.#ledger.expectReload()
    })
    for (const entry of done) this.#storage.dropJournalEntry(entry)
  }

  /**
   * Whether unused copies of attached files may be deleted. They may not if a stored draft can't be read,
   * because it may still need some of them.
   */
  canReclaimAssets(): boolean {
    const isReadable = (name: string) => parseDraftRecord(this.#storage.read(name)) !== null
    return this.#storage.isJournalReadable() && this.#storage.listRecordNames().every(isReadable)
  }

  referencedAssets(): Set<string> {
    const stored = this.#storage.listRecordNames().map((name) => parseDraftRecord(this.#storage.read(name)))
    const noted = this.#storage.readJournal().map(({ record }) => record)
    const contents = [...stored, ...noted].flatMap((record) => record?.content ?? [])
    return new Set([...contents, ...this.#ledger.listContents()].flatMap(listDraftAssetPaths))
  }

  dispose(): void {
    this.#stopTimer()
    this.#stopListeningForHide?.()
  }

  async #flushAll(): Promise<void> {
    while (this.#ledger.pendingNames.length > 0) {
      await this.#withLock((putSubmission) => this.#apply(this.#ledger.pendingNames, putSubmission))
    }
  }

  #apply(names: readonly string[], putSubmission?: SubmissionWriter): void {
    if (names.length === this.#ledger.pendingNames.length) this.#stopTimer()
    const failures: unknown[] = []
    const abandoned: string[] = []
    for (const name of names) {
      const record = this.#ledger.pendingRecord(name) ?? null
      try {
        withStorageSpace(name, record, () => abandoned.push(...this.#ledger.apply(name)))
        if (record) this.#discardRescued(record.draftId)
      } catch (error) {
        failures.push(error)
        if (record && record.revision > 0) this.#rescue(name, record, putSubmission)
      }
    }
    if (abandoned.length > 0) this.#connect()?.reclaimAssets(abandoned)
    if (failures.length === 0) this.#hasReportedFailure = false
    else
      throw failures[0] instanceof Error
        ? failures[0]
        : new Error('Client draft write failed.', { cause: failures[0] })
  }

  #rescue(name: string, record: ComposerDraftRecord, putSubmission?: SubmissionWriter): void {
    const rescued = failedCheckpoint(this.#rescueId(record.draftId), name, record)
    if (!rescued || !putSubmission) return
    putSubmission(rescued)
    this.#rescued.add(record.draftId)
  }

  /**
   * Deletes the copy of a draft that was kept because the draft couldn't be written. Otherwise, the user
   * would be offered text that has been written or sent by now.
   */
  #discardRescued(draftId: string): void {
    if (this.#rescued.delete(draftId))
      ignoreFailure(this.#connect()?.discardSubmission(this.#rescueId(draftId)))
  }

  #rescueId(draftId: string): string {
    return `checkpoint-conflict:${this.#ledger.windowId}:${draftId}`
  }

  #writeJournal(): void {
    try {
      for (const name of this.#ledger.pendingNames) {
        const record = this.#ledger.pendingRecord(name) ?? null
        withStorageSpace(name, record, () => this.#ledger.note(name))
      }
    } catch {
      // There is no space for the journal, which backs up unwritten drafts. Continue without it: the drafts
      // are written next, and need less space because they replace existing records.
    }
  }

  #withLock(write: (putSubmission?: SubmissionWriter) => void): Promise<void> {
    const database = this.#connect()
    if (database) return database.withWriteLock(write)
    return new Promise((resolve) => {
      write()
      resolve()
    })
  }

  #scheduleFlush(): void {
    if (this.#flushTimer !== undefined) return
    this.#flushTimer = setTimeout(() => {
      this.#stopTimer()
      this.flush()
    }, this.#flushDelay)
    globalThis.document?.addEventListener('visibilitychange', this.#flushWhenHidden)
  }

  #stopTimer(): void {
    clearTimeout(this.#flushTimer)
    this.#flushTimer = undefined
    globalThis.document?.removeEventListener('visibilitychange', this.#flushWhenHidden)
  }

  readonly #flushWhenHidden = () => {
    if (document.visibilityState === 'hidden') this.flush()
  }

  #reportFailure(): void {
    if (this.#hasReportedFailure) return
    this.#hasReportedFailure = true
    this.#options.onSaveFailure()
  }

  /** Start-up may provide the database after this store was created, so look it up each time. */
  #connect(): ClientDraftDatabase | null {
    const database = this.#options.database()
    if (!database || database === this.#database) return database
    this.#database = database
    database.registerWindow()
    this.#stopListeningForHide = database.onWindowHide(() => this.flush())
    database.setAssetReferenceSource(() => (this.canReclaimAssets() ? this.referencedAssets() : undefined))
    return database
  }
}

function nextRecord(before: ComposerDraftRecord | null, newId: () => string): ComposerDraftRecord {
  if (!before) return { formatVersion: 2, draftId: newId(), revision: 1, content: emptyDraft }
  const { contentRevision: _revision, ...rest } = before
  return { ...rest, revision: before.revision + 1 }
}
