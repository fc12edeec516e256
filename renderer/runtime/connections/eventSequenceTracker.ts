import type { EventSpace } from '../../contracts/wire/frames.ts'

interface AppliedEvents {
  head: number
  byThread: Map<string, number>
}

/**
 * Which events of a host were applied in this window. Who reads a thread's history learns from it whether an
 * event is in what was read, and by the fence whether the connection was reset while the read was on its way.
 */
export class EventSequenceTracker {
  readonly #applied = new Map<EventSpace, AppliedEvents>()
  #resumeSeq = 0
  #epoch: string | undefined
  #resumeFence = 0

  get resumeSeq(): number {
    return this.#resumeSeq
  }

  /** The host's numbering that the sequences belong to. */
  get epoch(): string | undefined {
    return this.#epoch
  }

  /** Note it before a read, and pass it to `advanceResume` with what the read brought. */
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

  /** May go back: the host said where its numbering stands. */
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
