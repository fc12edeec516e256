import { fitStateToBudget } from '../../runtime/history/fitStateToBudget.ts'
import {
  deleteMetadataRecord,
  getMetadataRecord,
  hasMetadataDatabase,
  putMetadataRecord,
  type WriteOutcome,
} from './metadataDatabase.ts'
import { textFingerprint } from './textFingerprint.ts'

const MAX_RECORD_BYTES = 8 * 1024 * 1024
const MAX_TOTAL_BYTES = 32 * 1024 * 1024
/**
 * Storing a record blocks the page for about 1 ms per 100 KB. A pause of 1 ms per 10 KB after each write
 * keeps the page from being blocked for more than a tenth of the time.
 */
const BYTES_PER_MS_OF_REST = 10_000
const PAUSE_AFTER_FAILURE_MS = 60_000

type Options = {
  maxRecordBytes?: number
  maxTotalBytes?: number
  parseLegacy?: (text: string) => Promise<unknown>
  reportError: (error: unknown) => void
}

/** A store's state and version, as the persistence layer passes them. */
type Envelope = { state: object; version?: number }

type Outcome = 'committed' | 'stale' | 'preserved' | 'removed' | 'memory-only' | 'superseded'

type Operation = {
  /** The value to store. Undefined if the record is to be removed. */
  write?: { value: Envelope; legacyFingerprint?: string | undefined }
  callers: ((outcome: Outcome) => void)[]
}

/** The cache's state for one record. */
type Entry = {
  /** The value that this window works with, whether or not the database has stored it. */
  memory: { value: unknown } | undefined
  revision: number
  /**
   * The state that was last stored, or that was too large to store. Writing the same object again is skipped.
   */
  settledState: WeakRef<object> | undefined
  /** Incremented by every write and removal, to detect stale answers of the database. */
  generation: number
  removalGeneration: number
  operations: Operation[]
  activity: 'none' | 'storing' | 'resting'
  storedBytes: number
  /** Whether a newer version of the client wrote the record, so that this version must not change it. */
  isPreserved: boolean
  legacyFingerprint: string | undefined
  reported: Set<'oversized' | 'over-budget'>
}

/**
 * Stores the records of windows without a local back end in the browser's database. The window works from
 * memory: if the database is missing, full or slow, only the next start is affected.
 */
export class RendererMetadataCache {
  private readonly entries = new Map<string, Entry>()
  private readonly options: Required<Options>
  private isUnavailable = false
  /**
   * After a failed write, nothing is written until this time. Phones close the database of a page in the
   * background, and make it available again later.
   */
  private pausedUntil = 0
  private hasReported = false

  constructor(options: Options) {
    this.options = {
      maxRecordBytes: MAX_RECORD_BYTES,
      maxTotalBytes: MAX_TOTAL_BYTES,
      parseLegacy: async (text) => JSON.parse(text) as unknown,
      ...options,
    }
  }

  async read(key: string): Promise<unknown> {
    const entry = this.entryOf(key)
    if (entry.memory) return entry.memory.value
    if (entry.operations.length > 0 || entry.activity === 'storing' || entry.isPreserved) return undefined
    if (!this.canUseDatabase()) return this.readLegacy(key)
    const { generation } = entry
    try {
      const found = await getMetadataRecord(key)
      if (entry.generation !== generation) return latestValue(entry)
      if (found.kind === 'missing') return await this.moveLegacy(key)
      if (found.kind === 'future') {
        entry.isPreserved = true
        return undefined
      }
      const { value, revision, migratedFrom, migratedFingerprint } = found.record
      entry.memory = { value }
      entry.revision = revision
      entry.settledState = isEnvelope(value) ? new WeakRef(value.state) : undefined
      if (migratedFrom === key && migratedFingerprint) {
        entry.legacyFingerprint = migratedFingerprint
        removeLegacyText(key, migratedFingerprint)
      }
      return value
    } catch (error) {
      this.giveUpDatabase(error)
      return this.readLegacy(key)
    }
  }

  /** Resolves when the value is stored, skipped or kept in memory only. */
  async write(key: string, value: unknown): Promise<void> {
    const entry = this.entryOf(key)
    entry.memory = { value }
    entry.generation += 1
    if (!isEnvelope(value) || entry.isPreserved || !this.canStore()) return
    const latest = entry.operations.at(-1)
    const isSettled = !latest && entry.activity !== 'storing' && entry.settledState?.deref() === value.state
    if (isSettled || latest?.write?.value.state === value.state) return
    await this.enqueue(key, { value })
  }

  async remove(key: string): Promise<void> {
    const entry = this.entryOf(key)
    entry.memory = undefined
    entry.revision = 0
    entry.settledState = undefined
    entry.generation += 1
    entry.removalGeneration += 1
    await this.enqueue(key)
  }

  /**
   * Queues an operation. A write replaces a write that is still queued. A removal replaces all queued
   * operations.
   */
  private enqueue(key: string, write?: Operation['write']): Promise<Outcome> {
    const entry = this.entryOf(key)
    const { operations } = entry
    const done = new Promise<Outcome>((resolve) => {
      const last = operations.at(-1)
      if (write && last?.write) {
        answer(last, 'superseded')
        const { legacyFingerprint = write.legacyFingerprint } = last.write
        last.write = { value: write.value, legacyFingerprint }
        last.callers = [resolve]
        return
      }
      if (!write) {
        if (operations.at(-1)?.write) answer(operations.pop(), 'superseded')
        if (operations.length > 0 && !operations.at(-1)?.write) answer(operations.pop(), 'superseded')
      }
      operations.push({ ...(write && { write }), callers: [resolve] })
    })
    if (entry.activity === 'none') {
      entry.activity = 'storing'
      queueMicrotask(() => void this.work(key, entry))
    }
    return done
  }

  private async work(key: string, entry: Entry): Promise<void> {
    for (let operation = entry.operations.shift(); operation; operation = entry.operations.shift()) {
      const { write } = operation
      entry.activity = 'storing'
      const outcome = await (write ? this.store(key, entry, write) : this.delete(key, entry)).catch(
        (error: unknown) => {
          this.pausedUntil = Date.now() + PAUSE_AFTER_FAILURE_MS
          this.report(error)
          return 'memory-only' as const
        },
      )
      answer(operation, outcome)
      entry.activity = 'resting'
      await rest(entry.storedBytes / BYTES_PER_MS_OF_REST)
    }
    entry.activity = 'none'
  }

  private async store(key: string, entry: Entry, write: NonNullable<Operation['write']>): Promise<Outcome> {
    if (entry.isPreserved || !this.canStore()) return 'memory-only'
    const fitted = fitStateToBudget(write.value, this.options.maxRecordBytes)
    if (fitted.kind === 'oversized') {
      const problem = `snapshot is ${fitted.bytes} bytes and cannot be projected under the record cap.`
      return this.refuse(entry, write.value, 'oversized', problem)
    }
    const { removalGeneration } = entry
    entry.storedBytes = fitted.bytes
    const outcome = await putMetadataRecord({
      key,
      value: fitted.value,
      bytes: fitted.bytes,
      expectedRevision: entry.revision,
      maxTotalBytes: this.options.maxTotalBytes,
      droppedThreadCount: fitted.kind === 'truncated' ? fitted.droppedThreadCount : 0,
      ...(write.legacyFingerprint && { migratedFrom: key, migratedFingerprint: write.legacyFingerprint }),
    })
    if (outcome.kind === 'over-budget') {
      const problem = `the cache would hold ${outcome.totalBytes} bytes; keeping this snapshot in memory only.`
      return this.refuse(entry, write.value, 'over-budget', problem)
    }
    if (outcome.kind === 'preserved') entry.isPreserved = true
    else if (entry.removalGeneration === removalGeneration) noteRevision(entry, outcome, write.value.state)
    return outcome.kind
  }

  private async delete(key: string, entry: Entry): Promise<Outcome> {
    if (!this.canUseDatabase()) {
      await this.removeLegacy(key)
      return 'memory-only'
    }
    try {
      if ((await deleteMetadataRecord(key)) === 'preserved') {
        entry.isPreserved = true
        return 'preserved'
      }
    } catch (error) {
      this.giveUpDatabase(error)
      await this.removeLegacy(key)
      return 'memory-only'
    }
    entry.isPreserved = false
    await this.removeLegacy(key)
    return 'removed'
  }

  /*
   * Earlier versions stored each record as text in localStorage, under the same key. The record is moved into
   * the database once. Another window may still write the old text, so it is removed only if it hasn't
   * changed since it was read.
   */

  private async readLegacy(key: string): Promise<unknown> {
    const entry = this.entryOf(key)
    const { generation } = entry
    const text = legacyText(key)
    const value = text ? await this.options.parseLegacy(text).catch(() => undefined) : undefined
    if (entry.generation !== generation) return latestValue(entry)
    if (!text || !isEnvelope(value)) return undefined
    entry.memory = { value }
    entry.legacyFingerprint = textFingerprint(text)
    return value
  }

  private async moveLegacy(key: string): Promise<unknown> {
    const entry = this.entryOf(key)
    const { generation } = entry
    const value = await this.readLegacy(key)
    const { legacyFingerprint } = entry
    if (entry.generation !== generation || !isEnvelope(value) || !legacyFingerprint) return value
    void this.enqueue(key, { value, legacyFingerprint }).then((outcome) => {
      if (outcome === 'committed' || outcome === 'removed') removeLegacyText(key, legacyFingerprint)
    })
    return value
  }

  private async removeLegacy(key: string): Promise<void> {
    const text = legacyText(key)
    const { legacyFingerprint } = this.entryOf(key)
    if (!text) return
    const fingerprint = textFingerprint(text)
    if (legacyFingerprint && legacyFingerprint !== fingerprint) return
    const value = await this.options.parseLegacy(text).catch(() => undefined)
    if (isEnvelope(value)) removeLegacyText(key, fingerprint)
  }

  private canUseDatabase(): boolean {
    if (this.isUnavailable) return false
    if (hasMetadataDatabase()) return true
    this.giveUpDatabase(new Error('IndexedDB is not available.'))
    return false
  }

  private canStore(): boolean {
    return this.canUseDatabase() && Date.now() >= this.pausedUntil
  }

  /**
   * Stops using the database for the rest of the session, because a record that couldn't be read must not be
   * overwritten.
   */
  private giveUpDatabase(error: unknown): void {
    this.isUnavailable = true
    this.report(error)
  }

  private report(error: unknown): void {
    if (!this.hasReported) this.options.reportError(error)
    this.hasReported = true
  }

  private refuse(
    entry: Entry,
    { state }: Envelope,
    problem: 'oversized' | 'over-budget',
    message: string,
  ): Outcome {
    entry.settledState = new WeakRef(state)
    if (!entry.reported.has(problem)) this.options.reportError(new Error(message))
    entry.reported.add(problem)
    return 'memory-only'
  }

  private entryOf(key: string): Entry {
    const known = this.entries.get(key)
    if (known) return known
    const entry: Entry = {
      memory: undefined,
      revision: 0,
      settledState: undefined,
      generation: 0,
      removalGeneration: 0,
      operations: [],
      activity: 'none',
      storedBytes: 0,
      isPreserved: false,
      legacyFingerprint: undefined,
      reported: new Set(),
    }
    this.entries.set(key, entry)
    return entry
  }
}

function noteRevision(
  entry: Entry,
  outcome: Extract<WriteOutcome, { revision: number }>,
  state: object,
): void {
  entry.revision = outcome.revision
  entry.settledState = outcome.kind === 'committed' ? new WeakRef(state) : undefined
}

function rest(ms: number): Promise<void> | undefined {
  return ms < 1 ? undefined : new Promise((resolve) => setTimeout(resolve, ms))
}

/**
 * Returns the current value in memory. Use it after an await, during which another write may have replaced
 * the value.
 */
function latestValue(entry: Entry): unknown {
  return entry.memory?.value
}

function answer(operation: Operation | undefined, outcome: Outcome): void {
  for (const caller of operation?.callers ?? []) caller(outcome)
}

function isEnvelope(value: unknown): value is Envelope {
  const state = (value as Partial<Envelope> | null | undefined)?.state
  return typeof state === 'object' && state !== null
}

function legacyText(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    // The browser has no localStorage, or blocks it for this page.
    return null
  }
}

function removeLegacyText(key: string, fingerprint: string): void {
  const text = legacyText(key)
  if (text !== null && textFingerprint(text) === fingerprint) localStorage.removeItem(key)
}
