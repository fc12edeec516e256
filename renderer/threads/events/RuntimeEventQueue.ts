import type { RuntimeEvent, RuntimeEventBatch } from '../../contracts/records/threads/runtimeEvent.ts'
import type { EventSpace } from '../../contracts/wire/frames.ts'
import { estimateValueBytes } from '../../runtime/history/estimateValueBytes.ts'
import { QUEUE_LIMITS } from '../limits.ts'

/*
 * Agents write faster than a window can show. Their events wait here, thread by thread, and leave in short runs. Each
 * remembers the host message that brought it, so that what a history read covers already can be thrown away.
 */

export type QueueLimits = { maxThreadBytes?: number; maxEvents?: number; maxBytes?: number }

export type QueuedRuntimeEvent = {
  event: RuntimeEvent
  bytes: number
  /** Of the host message; all its events share it. */
  sequence: number | undefined
  space: EventSpace
  /** False when the host left some of the thread's events out of the message. */
  transcriptComplete: boolean
}

export type EnqueueOptions = { sequence?: number; space?: EventSpace; transcriptComplete?: boolean }
export type EnqueueResult = { accepted: boolean; overflowed: boolean; blocked: boolean }

/** What a reader of history may ask of and do to the events that wait. */
export type SequenceArbitration = {
  hasUnsequenced: (threadId: string) => boolean
  discardThroughSequence: (threadId: string, sequence: number, space?: EventSpace) => void
}

/** What a batch tells about the host messages it was made of. */
export type DrainMarks = {
  /** By space, up to which message everything has left the queue. */
  sequences: Partial<Record<EventSpace, number>>
  hasUnsequenced: boolean
  transcriptComplete: boolean
  /** The last message is only here in part. */
  isSplit: boolean
}

type ThreadQueue = { events: QueuedRuntimeEvent[]; bytes: number }
type ThreadFilter = (threadId: string) => boolean

/** A single run must leave time to draw, whatever the clock says. */
const MAX_EVENTS_PER_DRAIN = 512

const drainMarks = new WeakMap<RuntimeEventBatch, DrainMarks>()

export function drainMarksOf(batch: RuntimeEventBatch): DrainMarks | undefined {
  return drainMarks.get(batch)
}

export class RuntimeEventQueue {
  readonly limits: Readonly<Required<QueueLimits>>
  /** Threads are served in this order; one that had its turn goes to the end. */
  readonly pending = new Map<string, ThreadQueue>()
  /** Their events are taken in, and wait until the thread is resumed. */
  readonly blockedThreads = new Set<string>()
  queuedEvents = 0
  queuedBytes = 0
  overflowCount = 0
  peakQueuedBytes = 0

  constructor(limits: QueueLimits = {}) {
    this.limits = { ...QUEUE_LIMITS, ...limits }
  }

  /** What overflows is dropped together with all that waited for the thread: only its host can complete it now. */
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

  /** The first batch always comes, so that even a late run gets on. */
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

    // A copy: threads with events left go to the end, where this walk would meet them again.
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

  /** Those with events to apply now. */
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

/** Drains in passes until the time is used up. Without a budget, one pass takes everything. */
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

/** Almost all events are pieces of text, so these are not worth a walk. */
function estimateEventBytes(event: RuntimeEvent): number {
  return event.type === 'content.delta' ? 256 + 2 * event.delta.length : estimateValueBytes(event)
}
