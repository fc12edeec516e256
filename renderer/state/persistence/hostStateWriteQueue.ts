import type { PersistedAppState } from '../app/types.ts'

type Operation = {
  /** The record to write. Undefined if the stored one is to be removed. */
  record?: PersistedAppState
  perform: () => Promise<unknown>
  waiters: (() => void)[]
}

const CAPACITY = 8

/**
 * Writes the application record to the host, one write at a time. A change made during a write replaces the
 * one still waiting, so a burst of changes ends in a single further write of the latest state.
 */
export class HostStateWriteQueue {
  private lastPersisted: PersistedAppState | undefined
  private readonly operations: Operation[] = []
  private readonly spaceWaiters: (() => void)[] = []
  private draining = false
  private readonly performWrite: (record: PersistedAppState) => Promise<unknown>

  constructor(performWrite: (record: PersistedAppState) => Promise<unknown>) {
    this.performWrite = performWrite
  }

  /**
   * Call after a read, with the record that the host has stored, so that the same record isn't written again.
   */
  remember(record: PersistedAppState): void {
    this.lastPersisted = record
  }

  isDuplicate(record: PersistedAppState): boolean {
    return !this.draining && this.operations.length === 0 && isSameRecord(this.lastPersisted, record)
  }

  /**
   * Resolves when the record, or a newer one that has replaced it, is stored or given up. It never rejects.
   */
  async write(record: PersistedAppState): Promise<void> {
    const last = this.operations.at(-1)
    if (last?.record) {
      last.record = record
      return new Promise((resolve) => last.waiters.push(resolve))
    }
    if (this.isDuplicate(record)) return
    const operation: Operation = {
      record,
      perform: () => this.performWrite(operation.record as PersistedAppState),
      waiters: [],
    }
    return this.enqueue(operation)
  }

  /** Removes the record, and drops a write that is still waiting. */
  async remove(perform: () => Promise<unknown>): Promise<void> {
    if (this.operations.at(-1)?.record) settle(this.operations.pop())
    return this.enqueue({ perform, waiters: [] })
  }

  private async enqueue(operation: Operation): Promise<void> {
    if (operation.record) this.adoptQueuedWrites(operation)
    while (this.operations.length >= CAPACITY) {
      await new Promise<void>((resolve) => this.spaceWaiters.push(resolve))
      // While this write waited for room in the queue, a newer write may have been queued. That one contains
      // the latest state, so drop this one.
      const newer = operation.record && this.operations.find((queued) => queued.record)
      if (newer) {
        newer.waiters.push(...operation.waiters)
        return new Promise((resolve) => newer.waiters.push(resolve))
      }
    }
    const done = new Promise<void>((resolve) => operation.waiters.push(resolve))
    this.operations.push(operation)
    if (!this.draining) {
      this.draining = true
      queueMicrotask(() => void this.drain())
    }
    return done
  }

  /**
   * Drops older queued writes, because the new one contains the latest state. Callers of the older writes
   * wait for the new one instead.
   */
  private adoptQueuedWrites(operation: Operation): void {
    for (let index = this.operations.length - 1; index >= 0; index -= 1) {
      if (!this.operations[index]?.record) continue
      const [older] = this.operations.splice(index, 1)
      if (older) operation.waiters.push(...older.waiters)
    }
  }

  private async drain(): Promise<void> {
    for (let operation = this.operations.shift(); operation; operation = this.operations.shift()) {
      const { record } = operation
      if (!record || !isSameRecord(this.lastPersisted, record)) {
        // Don't throw here, because the failure was already reported. It is then unknown what the host has
        // stored, so the next record is written even if it hasn't changed.
        const isStored = await operation.perform().then(
          () => true,
          () => false,
        )
        this.lastPersisted = isStored ? record : undefined
      }
      settle(operation)
      this.releaseWaitingEnqueues()
    }
    this.draining = false
    this.releaseWaitingEnqueues()
  }

  private releaseWaitingEnqueues(): void {
    const room = CAPACITY - this.operations.length
    for (const release of this.spaceWaiters.splice(0, Math.max(0, room))) release()
  }
}

/** Compares identity: unchanged parts of the store's state keep their objects. */
function isSameRecord(held: PersistedAppState | undefined, next: PersistedAppState): boolean {
  return (
    held !== undefined &&
    held.version === next.version &&
    held.state?.view === next.state?.view &&
    held.state?.groupLayouts === next.state?.groupLayouts
  )
}

function settle(operation: Operation | undefined): void {
  for (const done of operation?.waiters ?? []) done()
}
