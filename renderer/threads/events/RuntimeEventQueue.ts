import type { RuntimeEvent, RuntimeEventBatch } from '../../contracts/records/threads/runtimeEvent.ts'
import type { EventSpace } from '../../contracts/wire/frames.ts'
import { estimateValueBytes } from '../../runtime/history/estimateValueBytes.ts'
import { QUEUE_LIMITS } from '../limits.ts'

/*
 * Agents send events faster than a window can render them. This queue holds them by thread and releases them
 * in short batches. Each event keeps the sequence number of its host message, so that events which a history
 * read already contains can be dropped.
 */

export type QueueLimits = { maxThreadBytes?: number; maxEvents?: number; maxBytes?: number }

export type QueuedRuntimeEvent = {
  event: RuntimeEvent
  bytes: number
  /** Sequence number of the host message. All its events share it. */
  sequence: number | undefined
  space: EventSpace
  /** False if the host omitted some of the thread's events from the message. */
  transcriptComplete: boolean
}

export type EnqueueOptions = { sequence?: number; space?: EventSpace; transcriptComplete?: boolean }
export type EnqueueResult = { accepted: boolean; overflowed: boolean; blocked: boolean }

/** Lets code that reads a history inspect and drop queued events. */
export type SequenceArbitration = {
  hasUnsequenced: (threadId: string) => boolean
  discardThroughSequence: (threadId: string, sequence: number, space?: EventSpace) => void
}

/** Describes the host messages from which a batch of events was taken. */
export type DrainMarks = {
  /**
   * The sequence number up to which all events have left the queue. The desktop shell and the host's own
   * socket number their messages separately, so there is one number for each.
   */
  sequences: Partial<Record<EventSpace, number>>
  hasUnsequenced: boolean
  transcriptComplete: boolean
  /** Whether the batch contains only a part of the last host message. */
  isSplit: boolean
}

type ThreadQueue = { events: QueuedRuntimeEvent[]; bytes: number }
type ThreadFilter = (threadId: string) => boolean

/**
 * Maximum number of events that are applied in one pass. The time that this takes is only checked after each
 * pass, so larger ones could keep the window from rendering.
 */
const MAX_EVENTS_PER_DRAIN = 512

const drainMarks = new WeakMap<RuntimeEventBatch, DrainMarks>()

export function drainMarksOf(batch: RuntimeEventBatch): DrainMarks | undefined {
  return drainMarks.get(batch)
}

export class RuntimeEventQueue {
  readonly limits: Readonly<Required<QueueLimits>>
  /** Queued events, keyed by thread. The first thread is processed next, and then moves to the end. */
  readonly pending = new Map<string, ThreadQueue>()
  /** Threads whose events are queued, but not released until `resume` is called. */
  readonly blockedThreads = new Set<string>()
  queuedEvents = 0
  queuedBytes = 0
  overflowCount = 0
  peakQueuedBytes = 0

  constructor(limits: QueueLimits = {}) {
    this.limits = { ...QUEUE_LIMITS, ...limits }
  }

  /**
   * Adds events to the queue. If there are too many, drops all of the thread's events and blocks the thread
   * until its history was read from the host again.
   */
  enqueue(
    threadId: string,
    events: readonly RuntimeEvent[],
    { sequence, space = 'ipc', transcriptComplete = true }: EnqueueOptions = {},
  ): EnqueueResult {
    if (events.length === 0) return { accepted: true, overflowed: false, blocked: false }
    const queued = events.map((event) => ({
      event,
      bytes: estimateEventBytes(event),
      sequence,
      space,
      transcriptComplete,
    }))
    const bytes = queued.reduce((sum, each) => sum + each.bytes, 0)
    if (this.#overflows(threadId, queued.length, bytes)) {
      this.discard(threadId)
      this.block(threadId)
      this.overflowCount++
      return { accepted: false, overflowed: true, blocked: true }
    }
    let thread = this.pending.get(threadId)
    if (!thread) this.pending.set(threadId, (thread = { events: [], bytes: 0 }))
    for (const each of queued) thread.events.push(each)
    this.#count(thread, queued.length, bytes)
    this.peakQueuedBytes = Math.max(this.peakQueuedBytes, this.queuedBytes)
    return { accepted: true, overflowed: false, blocked: this.blockedThreads.has(threadId) }
  }

  drain(mayDrain: ThreadFilter): RuntimeEventBatch[] {
    return this.drainBudgeted(mayDrain, Infinity).batches
  }

  /**
   * Returns queued events until the time is used up, but at least one batch, so that every pass makes
   * progress.
   */
  drainBudgeted(
    mayDrain: ThreadFilter,
    budgetMs: number,
    now: () => number = () => performance.now(),
  ): { batches: RuntimeEventBatch[]; hasMore: boolean } {
    const isBudgeted = Number.isFinite(budgetMs)
    const start = now()
    const isTimeUp = () => isBudgeted && now() - start >= budgetMs
    const batches: RuntimeEventBatch[] = []
    let allowance = isBudgeted ? MAX_EVENTS_PER_DRAIN : Infinity

    // Iterate over a copy, because threads with remaining events move to the end and would be visited again.
    const order = [...this.pending]
    for (const [threadId, thread] of order) {
      if (this.blockedThreads.has(threadId) || !mayDrain(threadId)) continue
      if (allowance === 0 || (batches.length > 0 && isTimeUp())) break
      const taken = thread.events.splice(0, Math.min(allowance, thread.events.length))
      allowance -= taken.length
      this.#count(thread, -taken.length, -sumBytes(taken))
      batches.push(markedBatch(threadId, taken, thread.events[0]))
      this.pending.delete(threadId)
      if (thread.events.length === 0) continue
      this.pending.set(threadId, thread)
      if (isTimeUp()) break
    }
    return { batches, hasMore: this.threadIds().some(mayDrain) }
  }

  resume(threadId: string): void {
    this.blockedThreads.delete(threadId)
  }

  block(threadId: string): void {
    this.blockedThreads.add(threadId)
  }

  /** Threads with events that can be applied now. */
  threadIds(): string[] {
    return [...this.pending.keys()].filter((threadId) => !this.blockedThreads.has(threadId))
  }

  has(threadId: string): boolean {
    return this.pending.has(threadId)
  }

  discard(threadId: string): void {
    const thread = this.pending.get(threadId)
    if (!thread) return
    this.#count(thread, -thread.events.length, -thread.bytes)
    this.pending.delete(threadId)
  }

  discardThroughSequence(threadId: string, sequence: number, space: EventSpace = 'ipc'): void {
    const thread = this.pending.get(threadId)
    if (!thread) return
    const isCovered = (each: QueuedRuntimeEvent) =>
      each.space === space && each.sequence !== undefined && each.sequence <= sequence
    const covered = thread.events.filter(isCovered)
    thread.events = thread.events.filter((each) => !isCovered(each))
    this.#count(thread, -covered.length, -sumBytes(covered))
    if (thread.events.length === 0) this.pending.delete(threadId)
  }

  hasUnsequenced(threadId: string): boolean {
    return this.pending.get(threadId)?.events.some(({ sequence }) => sequence === undefined) ?? false
  }

  clear(): void {
    this.pending.clear()
    this.blockedThreads.clear()
    this.queuedEvents = 0
    this.queuedBytes = 0
  }

  getDiagnostics() {
    const { queuedEvents, queuedBytes, overflowCount, peakQueuedBytes } = this
    return {
      queuedEvents,
      queuedBytes,
      blockedThreads: this.blockedThreads.size,
      overflowCount,
      peakQueuedBytes,
    }
  }

  #overflows(threadId: string, events: number, bytes: number): boolean {
    const { maxThreadBytes, maxEvents, maxBytes } = this.limits
    return (
      (this.pending.get(threadId)?.bytes ?? 0) + bytes > maxThreadBytes ||
      this.queuedEvents + events > maxEvents ||
      this.queuedBytes + bytes > maxBytes
    )
  }

  #count(thread: ThreadQueue, events: number, bytes: number): void {
    thread.bytes += bytes
    this.queuedEvents += events
    this.queuedBytes += bytes
  }
}

export type DrainStatistics = { drainedThreads: number; drainedEvents: number }

/**
 * Applies queued events in several passes, until the time is used up. With an infinite budget, one pass
 * applies everything.
 */
export function drainRuntimeQueueBudgeted(
  queue: RuntimeEventQueue,
  mayDrain: ThreadFilter,
  apply: (batches: RuntimeEventBatch[], pass: DrainStatistics) => void,
  budgetMs: number,
  now: () => number = () => performance.now(),
): DrainStatistics & { hasMore: boolean } {
  const start = now()
  const threads = new Set<string>()
  let drainedEvents = 0
  let elapsed = 0
  let hasMore: boolean
  do {
    const pass = queue.drainBudgeted(mayDrain, Math.max(0, budgetMs - elapsed), now)
    hasMore = pass.hasMore
    if (pass.batches.length === 0) break
    const eventsOfPass = pass.batches.reduce((sum, { events }) => sum + events.length, 0)
    drainedEvents += eventsOfPass
    for (const { threadId } of pass.batches) threads.add(threadId)
    apply(pass.batches, { drainedThreads: pass.batches.length, drainedEvents: eventsOfPass })
    elapsed = now() - start
  } while (hasMore && elapsed < budgetMs && Number.isFinite(budgetMs))
  return { drainedThreads: threads.size, drainedEvents, hasMore }
}

function markedBatch(
  threadId: string,
  taken: readonly QueuedRuntimeEvent[],
  next: QueuedRuntimeEvent | undefined,
): RuntimeEventBatch {
  const marks: DrainMarks = {
    sequences: {},
    hasUnsequenced: false,
    transcriptComplete: true,
    isSplit: false,
  }
  for (const { sequence, space, transcriptComplete } of taken) {
    if (!transcriptComplete) marks.transcriptComplete = false
    if (sequence === undefined) marks.hasUnsequenced = true
    else if (sequence === next?.sequence && space === next.space) marks.isSplit = true
    else marks.sequences[space] = Math.max(marks.sequences[space] ?? 0, sequence)
  }
  const batch = { threadId, events: taken.map(({ event }) => event) }
  drainMarks.set(batch, marks)
  return batch
}

function sumBytes(events: readonly QueuedRuntimeEvent[]): number {
  let sum = 0
  for (const { bytes } of events) sum += bytes
  return sum
}

/** Almost all events are pieces of text, so their size is estimated without traversing them. */
function estimateEventBytes(event: RuntimeEvent): number {
  return event.type === 'content.delta' ? 256 + 2 * event.delta.length : estimateValueBytes(event)
}
