import type { EventSpace } from '../../contracts/wire/frames.ts'

interface AppliedEvents {
  head: number
  byThread: Map<string, number>
}

/**
 * Records which events of a host this window has applied. The code that reads a thread's history uses it to
 * find out whether the result already includes an event. With `resumeFence`, it detects that the connection
 * was reset during the read.
 */
export class EventSequenceTracker {
  readonly #applied = new Map<EventSpace, AppliedEvents>()
  #resumeSeq = 0
  #epoch: string | undefined
  #resumeFence = 0

  get resumeSeq(): number {
    return this.#resumeSeq
  }

  /** The host's event numbering that the sequences belong to. */
  get epoch(): string | undefined {
    return this.#epoch
  }

  /**
   * Changes when the connection is reset. Save it before a read, and pass it to `advanceResume` together with
   * the sequence that the read returned, so that an outdated result is ignored.
   */
  get resumeFence(): number {
    return this.#resumeFence
  }

  appliedSequence(space: EventSpace = 'loopback'): number {
    return this.#applied.get(space)?.head ?? 0
  }

  threadSequence(threadId: string, space: EventSpace = 'loopback'): number | undefined {
    return this.#applied.get(space)?.byThread.get(threadId)
  }

  recordApplied(sequence: number, threadIds: Iterable<string>, space: EventSpace = 'loopback'): void {
    const applied = this.#applied.get(space) ?? { head: 0, byThread: new Map() }
    this.#applied.set(space, applied)
    applied.head = Math.max(applied.head, sequence)
    for (const threadId of threadIds) {
      if ((applied.byThread.get(threadId) ?? 0) < sequence) applied.byThread.set(threadId, sequence)
    }
  }

  clearApplied(): void {
    this.#applied.clear()
  }

  advanceResume(sequence: number, fence: number = this.#resumeFence): void {
    if (fence === this.#resumeFence) this.#resumeSeq = Math.max(this.#resumeSeq, sequence)
  }

  /**
   * Sets the event after which the next socket resumes, as reported by the host. That may be an earlier event
   * than the one that was set before.
   */
  bindResume(sequence: number, epoch: string | undefined): void {
    this.#resumeSeq = sequence
    if (epoch === this.#epoch) return
    this.#epoch = epoch
    this.#resumeFence++
  }

  clearResume(): void {
    this.#resumeSeq = 0
    this.#epoch = undefined
    this.#resumeFence++
  }
}
