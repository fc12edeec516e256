/*
 * Collects frame times, spans and browser performance entries, and returns them as one snapshot.
 * Each kind of sample goes into its own ring buffer, which holds recent records and counts the
 * dropped ones. Except for long animation frames, samples are also added to the totals of the
 * current phase, which is created when first needed. Browser entries are converted first, and
 * those that can't be converted are only counted as skipped. After `dispose()`, no more samples
 * are accepted, but a snapshot can still be taken.
 */
import { PerfRingBuffer } from './PerfRingBuffer.ts'
import {
  type EventTimingRecord,
  type LongAnimationFrameRecord,
  type LongTaskRecord,
  toEventTimingRecord,
  toLongAnimationFrameRecord,
  toLongTaskRecord,
} from './perfRecords.ts'

export type PerfOptions = {
  frameBudgetMs?: number
  eventTimingDurationThresholdMs?: number
  now?: () => number
  /**
   * Without this function, `startFrameMonitor` does nothing, and frames must be passed to
   * `handleFrame` by the caller.
   */
  scheduleFrame?: (callback: (timestamp: number) => void) => number
  cancelFrame?: (id: number) => void
  spanCapacity?: number
  eventTimingCapacity?: number
  longTaskCapacity?: number
  longAnimationFrameCapacity?: number
  slowFrameCapacity?: number
}

export type PerfSnapshot = ReturnType<PerfDiagnostics['snapshot']>
export type ObserverStatus = 'not-installed' | 'supported' | 'unsupported'

/**
 * These counts cover the whole lifetime of the instance, not one phase.
 */
type Observer = { status: ObserverStatus; sampleCount: number; skippedEntryCount: number }
type Span = { name: string; startMs: number; durationMs: number; detail?: unknown }
type Phase = {
  frames: number
  onTimeFrames: number
  /**
   * Covers only frames over the budget, so it stays null while all frames are on time.
   */
  maxFrameDeltaMs: number | null
  spans: Map<string, { count: number; totalMs: number; maxMs: number }>
  eventTimings: { count: number } & Record<
    'maxInputDelayMs' | 'maxProcessingMs' | 'maxInteractionDurationMs',
    number | null
  >
  longTasks: { count: number; maxDurationMs: number | null }
}

const DEFAULT_PHASE = 'default'
const PHASE_LIMIT = 32
const SPAN_NAME_LIMIT = 64
/** Browsers don't report shorter events. */
const LOWEST_THRESHOLD_MS = 16

const newObserver = (): Observer => ({ status: 'not-installed', sampleCount: 0, skippedEntryCount: 0 })
/**
 * Keeps null until there is a first value, so that "nothing measured" differs from a maximum of 0.
 * A null value leaves the held maximum as it is.
 */
const larger = (held: number | null, value: number | null) =>
  value === null ? held : Math.max(held ?? 0, value)

/** Measures how responsive the window is, in phases that a caller names. Its memory is bounded. */
export class PerfDiagnostics {
  readonly thresholds: { requestedMs: number; effectiveMs: number }
  readonly #options: PerfOptions
  readonly #now: () => number
  readonly #budgetMs: number
  readonly #startedMs: number
  readonly #spans: PerfRingBuffer<Span>
  readonly #eventTimings: PerfRingBuffer<EventTimingRecord>
  readonly #longTasks: PerfRingBuffer<LongTaskRecord>
  readonly #longFrames: PerfRingBuffer<LongAnimationFrameRecord>
  readonly #slowFrames: PerfRingBuffer<{ atMs: number; deltaMs: number }>
  readonly #observers = {
    eventTiming: newObserver(),
    longTask: newObserver(),
    longAnimationFrame: newObserver(),
  }
  readonly #phases = new Map<string, Phase>()
  #phase = DEFAULT_PHASE
  #frameId: number | undefined
  /**
   * The time of the previous frame, or undefined if the next frame has nothing to be compared
   * with.
   */
  #lastFrameMs: number | undefined
  #isDisposed = false

  constructor(options: PerfOptions = {}) {
    this.#options = options
    this.#now = options.now ?? (() => performance.now())
    // The default budget is about 8.33 ms, so a frame that takes 8.3 ms is on time, and one of
    // 16.7 ms is slow.
    this.#budgetMs = options.frameBudgetMs ?? 1000 / 120
    this.#startedMs = this.#now()
    const requestedMs = options.eventTimingDurationThresholdMs ?? LOWEST_THRESHOLD_MS
    // Both values are kept, so that a snapshot can show that a request was raised. A request for 8
    // ms takes effect as 16 ms, while 40 ms stays 40 ms.
    this.thresholds = { requestedMs, effectiveMs: Math.max(requestedMs, LOWEST_THRESHOLD_MS) }
    this.#spans = new PerfRingBuffer(options.spanCapacity ?? 2048)
    this.#eventTimings = new PerfRingBuffer(options.eventTimingCapacity ?? 512)
    this.#longTasks = new PerfRingBuffer(options.longTaskCapacity ?? 256)
    this.#longFrames = new PerfRingBuffer(options.longAnimationFrameCapacity ?? 128)
    this.#slowFrames = new PerfRingBuffer(options.slowFrameCapacity ?? 512)
  }

  /**
   * An empty name selects the default phase. Returning to a phase that is still held continues its
   * totals.
   */
  setPhase(name: string): void {
    this.#phase = name || DEFAULT_PHASE
    this.#ensurePhase()
  }

  handleFrame(atMs: number): void {
    const previous = this.#lastFrameMs
    // Store the time before any return, because the first frame is only the starting point for the
    // second one.
    this.#lastFrameMs = atMs
    if (previous === undefined || this.#isDisposed) return
    // A timestamp earlier than the previous one counts as a frame of 0 ms, and not as a negative
    // time.
    const deltaMs = Math.max(0, atMs - previous)
    const phase = this.#ensurePhase()
    phase.frames += 1
    if (deltaMs <= this.#budgetMs) phase.onTimeFrames += 1
    else {
      phase.maxFrameDeltaMs = larger(phase.maxFrameDeltaMs, deltaMs)
      this.#slowFrames.push({ atMs, deltaMs })
    }
  }

  startFrameMonitor(): void {
    const { scheduleFrame } = this.#options
    // A pending frame means that the monitor is already running. A second loop would pass frames
    // to `handleFrame` twice.
    if (this.#frameId !== undefined || !scheduleFrame || this.#isDisposed) return
    this.#frameId = scheduleFrame((timestamp) => {
      // Clear the id before starting again. Otherwise, the check above would take this finished
      // frame for a pending one, and the monitor would stop after one frame.
      this.#frameId = undefined
      this.handleFrame(timestamp)
      this.startFrameMonitor()
    })
  }

  stopFrameMonitor(): void {
    if (this.#frameId !== undefined) this.#options.cancelFrame?.(this.#frameId)
    this.#frameId = undefined
    // Forget the last frame, so that the pause until the next start isn't counted as one very slow
    // frame.
    this.#lastFrameMs = undefined
  }

  beginSpan(name: string): { end: (detail?: unknown) => void } {
    const startMs = this.#now()
    // The span is recorded only when `end` is called, and counts for the phase that is current
    // then, even if it began in another one.
    return { end: (detail) => this.recordSpan(name, startMs, Math.max(0, this.#now() - startMs), detail) }
  }

  recordSpan(name: string, startMs: number, durationMs: number, detail?: unknown): void {
    if (this.#isDisposed) return
    this.#spans.push({ name, startMs, durationMs, ...(detail !== undefined && { detail }) })
    const { spans } = this.#ensurePhase()
    // Once a phase has 64 span names, a new name gets no totals, though the span is already in the
    // ring buffer. Names that have totals continue to be counted.
    if (!spans.has(name) && spans.size >= SPAN_NAME_LIMIT) return
    const { count = 0, totalMs = 0, maxMs = 0 } = spans.get(name) ?? {}
    // For example, spans of 3 ms and 5 ms with the same name give a count of 2, a total of 8 and a
    // maximum of 5.
    spans.set(name, { count: count + 1, totalMs: totalMs + durationMs, maxMs: Math.max(maxMs, durationMs) })
  }

  recordPoint(name: string, detail?: unknown): void {
    this.recordSpan(name, this.#now(), 0, detail)
  }

  recordEventTiming(
    startTime: number,
    processingStart: number,
    processingEnd: number,
    duration: number | null = null,
  ): void {
    this.recordEventTimingEntries([{ startTime, processingStart, processingEnd, duration }])
  }

  recordEventTimingEntries(entries: readonly unknown[]): void {
    for (const record of this.#keep(
      entries.map(toEventTimingRecord),
      this.#observers.eventTiming,
      this.#eventTimings,
    )) {
      // Entries count for the phase in which they are delivered here, whatever their own start
      // time is.
      const sum = this.#ensurePhase().eventTimings
      sum.count += 1
      sum.maxInputDelayMs = larger(sum.maxInputDelayMs, record.inputDelayMs)
      sum.maxProcessingMs = larger(sum.maxProcessingMs, record.processingMs)
      sum.maxInteractionDurationMs = larger(sum.maxInteractionDurationMs, record.interactionDurationMs)
    }
  }

  recordLongTask(startTime: number, duration: number): void {
    this.recordLongTaskEntries([{ startTime, duration }])
  }

  recordLongTaskEntries(entries: readonly unknown[]): void {
    for (const record of this.#keep(
      entries.map(toLongTaskRecord),
      this.#observers.longTask,
      this.#longTasks,
    )) {
      const sum = this.#ensurePhase().longTasks
      sum.count += 1
      sum.maxDurationMs = larger(sum.maxDurationMs, record.durationMs)
    }
  }

  recordLongAnimationFrameEntries(entries: readonly unknown[]): void {
    // Phases have no totals for these frames, so the returned records aren't needed.
    this.#keep(entries.map(toLongAnimationFrameRecord), this.#observers.longAnimationFrame, this.#longFrames)
  }

  markObserver(kind: 'eventTiming' | 'longTask' | 'longAnimationFrame', status: ObserverStatus): void {
    this.#observers[kind].status = status
  }

  /** Returns a copy, which later records don't change. */
  snapshot() {
    const { eventTiming } = this.#observers
    // The thresholds are reported as null unless event timing is marked as supported, because they
    // apply to nothing otherwise.
    const thresholds = eventTiming.status === 'supported' ? this.thresholds : undefined
    // Phases and observers are changed in place by later samples, so a shallow copy wouldn't be
    // enough. The `detail` of a span must be cloneable: a function in it, for example, would make
    // this throw.
    return structuredClone({
      formatVersion: 2,
      phase: this.#phase,
      frameBudgetMs: this.#budgetMs,
      timeOriginEpochMs: performance.timeOrigin,
      startedMonotonicMs: this.#startedMs,
      capturedAtMonotonicMs: this.#now(),
      phases: Object.fromEntries(
        [...this.#phases].map(([name, phase]) => [
          name,
          { ...phase, spans: Object.fromEntries(phase.spans) },
        ]),
      ),
      observers: {
        ...this.#observers,
        eventTiming: {
          ...eventTiming,
          requestedDurationThresholdMs: thresholds?.requestedMs ?? null,
          durationThresholdMs: thresholds?.effectiveMs ?? null,
        },
      },
      recentSpans: this.#spans.toArray(),
      droppedSpans: this.#spans.droppedCount,
      recentEventTimings: this.#eventTimings.toArray(),
      droppedEventTimings: this.#eventTimings.droppedCount,
      recentLongTasks: this.#longTasks.toArray(),
      droppedLongTasks: this.#longTasks.droppedCount,
      recentLongAnimationFrames: this.#longFrames.toArray(),
      droppedLongAnimationFrames: this.#longFrames.droppedCount,
      recentSlowFrames: this.#slowFrames.toArray(),
      droppedSlowFrames: this.#slowFrames.droppedCount,
    })
  }

  dispose(): void {
    // Set this before stopping the monitor. Nothing resets it, so the instance can't be started
    // again.
    this.#isDisposed = true
    this.stopFrameMonitor()
  }

  /**
   * Counts and stores the valid records, and returns them so that the caller can add them to its
   * phase totals. Null stands for an entry that couldn't be converted. After disposal, the empty
   * result also keeps the totals unchanged.
   */
  #keep<Item>(records: (Item | null)[], observer: Observer, ring: PerfRingBuffer<Item>): Item[] {
    if (this.#isDisposed) return []
    const kept = records.filter((record) => record !== null)
    observer.sampleCount += kept.length
    observer.skippedEntryCount += records.length - kept.length
    for (const record of kept) ring.push(record)
    return kept
  }

  #ensurePhase(): Phase {
    const held = this.#phases.get(this.#phase)
    if (held) return held
    // A Map lists its keys in the order of insertion, so this is the phase that was created first,
    // even if it was used recently. When a 33rd phase is added, that one is deleted with its
    // totals, and starts from zero if it is named again.
    const [oldest] = this.#phases.keys()
    if (oldest && this.#phases.size >= PHASE_LIMIT) this.#phases.delete(oldest)
    const phase: Phase = {
      frames: 0,
      onTimeFrames: 0,
      maxFrameDeltaMs: null,
      spans: new Map(),
      eventTimings: {
        count: 0,
        maxInputDelayMs: null,
        maxProcessingMs: null,
        maxInteractionDurationMs: null,
      },
      longTasks: { count: 0, maxDurationMs: null },
    }
    this.#phases.set(this.#phase, phase)
    return phase
  }
}
