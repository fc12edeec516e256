import { abortFailure } from './abort.ts'
import type { RequestLane } from './requestLane.ts'

export type SchedulerLimits = { maxTotal?: number; maxBulk?: number; maxBackground?: number }
export type RequestLease = { release(): void }
export type SchedulerStats = {
  activeControl: number
  activeInteractive: number
  activeBackground: number
  queuedControl: number
  queuedInteractive: number
  queuedBackground: number
}

type Waiter = { grant(lease: RequestLease): void; fail(error: Error): void }

type Bucket = {
  active: Record<RequestLane, number>
  queues: Record<RequestLane, Waiter[]>
  /**
   * The current limits. They are halved when the host is overloaded, and raised again as requests complete.
   */
  effectiveMaxBulk: number
  effectiveMaxBackground: number
  successesSinceThrottle: number
  backgroundPausedUntil: number
  resumeTimer: ReturnType<typeof setTimeout> | undefined
}

const lanesByPriority: readonly RequestLane[] = ['control', 'interactive', 'background']

/**
 * Browsers open at most six connections to a host that doesn't use HTTP/2. One of them is reserved for
 * control requests, so that a token or ticket never has to wait for bulk traffic.
 */
const defaultLimits = { maxTotal: 6, maxBulk: 5, maxBackground: 3 }

const minPauseMs = 1_000
const maxPauseMs = 30_000
const bulkFloor = 2
const backgroundFloor = 1
const successesPerStepUp = 8

/** Limits the concurrent requests of a window to each origin, so that no kind of request starves another. */
export class RemoteRequestScheduler {
  readonly #maxTotal: number
  readonly #maxBulk: number
  readonly #maxBackground: number
  readonly #now: () => number
  readonly #buckets = new Map<string, Bucket>()

  constructor(limits: SchedulerLimits = {}, now: () => number = Date.now) {
    this.#maxTotal = atLeastOne(limits.maxTotal ?? defaultLimits.maxTotal)
    this.#maxBulk = Math.min(atLeastOne(limits.maxBulk ?? defaultLimits.maxBulk), this.#maxTotal)
    this.#maxBackground = Math.min(
      atLeastOne(limits.maxBackground ?? defaultLimits.maxBackground),
      this.#maxBulk,
    )
    this.#now = now
  }

  /**
   * Returns a lease if the request can start now without overtaking others of the same or a higher priority.
   */
  tryAcquire(origin: string, lane: RequestLane): RequestLease | undefined {
    const bucket = this.#bucketOf(origin)
    const ahead = lanesByPriority.slice(0, lanesByPriority.indexOf(lane) + 1)
    if (ahead.every((each) => bucket.queues[each].length === 0) && this.#canAdmit(bucket, lane)) {
      return this.#grant(origin, bucket, lane)
    }
    this.#dropIfIdle(origin, bucket)
    return undefined
  }

  async acquire(origin: string, lane: RequestLane, signal?: AbortSignal): Promise<RequestLease> {
    if (signal?.aborted) throw abortFailure(signal)
    const lease = this.tryAcquire(origin, lane)
    if (lease) return lease
    const bucket = this.#bucketOf(origin)
    return new Promise((resolve, reject) => {
      const waiter: Waiter = {
        grant(granted) {
          signal?.removeEventListener('abort', giveUp)
          resolve(granted)
        },
        fail(error) {
          signal?.removeEventListener('abort', giveUp)
          reject(error)
        },
      }
      const giveUp = () => {
        const queue = bucket.queues[lane]
        queue.splice(queue.indexOf(waiter), 1)
        waiter.fail(abortFailure(signal))
        this.#dropIfIdle(origin, bucket)
      }
      signal?.addEventListener('abort', giveUp, { once: true })
      bucket.queues[lane].push(waiter)
      if (lane === 'background') this.#scheduleResume(origin, bucket)
    })
  }

  /** Call when the host reported an overload. Pauses background reads and lowers the limits. */
  noteOverload(origin: string, delayMs?: number): void {
    const bucket = this.#bucketOf(origin)
    const pause = Math.min(Math.max(delayMs ?? minPauseMs, minPauseMs), maxPauseMs)
    bucket.backgroundPausedUntil = Math.max(bucket.backgroundPausedUntil, this.#now() + pause)
    bucket.effectiveMaxBulk = Math.max(
      Math.floor(bucket.effectiveMaxBulk / 2),
      Math.min(this.#maxBulk, bulkFloor),
    )
    bucket.effectiveMaxBackground = Math.max(Math.floor(bucket.effectiveMaxBackground / 2), backgroundFloor)
    bucket.successesSinceThrottle = 0
    this.#scheduleResume(origin, bucket)
  }

  stats(origin: string): SchedulerStats {
    const bucket = this.#buckets.get(origin)
    return {
      activeControl: bucket?.active.control ?? 0,
      activeInteractive: bucket?.active.interactive ?? 0,
      activeBackground: bucket?.active.background ?? 0,
      queuedControl: bucket?.queues.control.length ?? 0,
      queuedInteractive: bucket?.queues.interactive.length ?? 0,
      queuedBackground: bucket?.queues.background.length ?? 0,
    }
  }

  /** Rejects all waiting requests and forgets all origins. */
  reset(): void {
    const buckets = [...this.#buckets.values()]
    this.#buckets.clear()
    for (const bucket of buckets) {
      clearTimeout(bucket.resumeTimer)
      for (const lane of lanesByPriority) {
        for (const waiter of bucket.queues[lane].splice(0)) waiter.fail(abortFailure())
      }
    }
  }

  #bucketOf(origin: string): Bucket {
    const known = this.#buckets.get(origin)
    if (known) return known
    const bucket: Bucket = {
      active: { control: 0, interactive: 0, background: 0 },
      queues: { control: [], interactive: [], background: [] },
      effectiveMaxBulk: this.#maxBulk,
      effectiveMaxBackground: this.#maxBackground,
      successesSinceThrottle: 0,
      backgroundPausedUntil: 0,
      resumeTimer: undefined,
    }
    this.#buckets.set(origin, bucket)
    return bucket
  }

  #canAdmit({ active, ...bucket }: Bucket, lane: RequestLane): boolean {
    const bulk = active.interactive + active.background
    if (bulk + active.control >= this.#maxTotal) return false
    if (lane === 'control') return true
    if (bulk >= bucket.effectiveMaxBulk) return false
    if (lane === 'interactive') return true
    return active.background < bucket.effectiveMaxBackground && bucket.backgroundPausedUntil <= this.#now()
  }

  #grant(origin: string, bucket: Bucket, lane: RequestLane): RequestLease {
    bucket.active[lane] += 1
    let held = true
    return {
      release: () => {
        if (!held) return
        held = false
        bucket.active[lane] -= 1
        this.#recover(bucket)
        this.#drain(origin, bucket)
      },
    }
  }

  /**
   * After an overload, raises the lowered limits again, one step after every few completed requests. Starts
   * once background requests are no longer paused.
   */
  #recover(bucket: Bucket): void {
    const lowered =
      bucket.effectiveMaxBulk < this.#maxBulk || bucket.effectiveMaxBackground < this.#maxBackground
    if (!lowered || bucket.backgroundPausedUntil > this.#now()) return
    bucket.successesSinceThrottle += 1
    if (bucket.successesSinceThrottle < successesPerStepUp) return
    bucket.successesSinceThrottle = 0
    bucket.effectiveMaxBulk = Math.min(bucket.effectiveMaxBulk + 2, this.#maxBulk)
    bucket.effectiveMaxBackground = Math.min(bucket.effectiveMaxBackground + 1, this.#maxBackground)
  }

  #drain(origin: string, bucket: Bucket): void {
    for (;;) {
      const lane = lanesByPriority.find(
        (each) => bucket.queues[each].length > 0 && this.#canAdmit(bucket, each),
      )
      const waiter = lane && bucket.queues[lane].shift()
      if (!waiter) break
      waiter.grant(this.#grant(origin, bucket, lane))
    }
    this.#scheduleResume(origin, bucket)
    this.#dropIfIdle(origin, bucket)
  }

  #scheduleResume(origin: string, bucket: Bucket): void {
    const remaining = bucket.backgroundPausedUntil - this.#now()
    if (remaining <= 0) {
      clearTimeout(bucket.resumeTimer)
      bucket.resumeTimer = undefined
      return
    }
    if (bucket.queues.background.length === 0 || bucket.resumeTimer !== undefined) return
    bucket.resumeTimer = setTimeout(() => {
      bucket.resumeTimer = undefined
      this.#drain(origin, bucket)
    }, remaining)
    // In Node, this timer must not keep the process alive. In a page, timers are plain numbers.
    if (typeof bucket.resumeTimer === 'object') bucket.resumeTimer.unref()
  }

  #dropIfIdle(origin: string, bucket: Bucket): void {
    const inUse =
      lanesByPriority.some((lane) => bucket.active[lane] > 0 || bucket.queues[lane].length > 0) ||
      bucket.resumeTimer !== undefined ||
      bucket.backgroundPausedUntil > this.#now()
    // After `reset`, the origin may have a new bucket, which must not be deleted.
    if (!inUse && this.#buckets.get(origin) === bucket) this.#buckets.delete(origin)
  }
}

function atLeastOne(limit: number): number {
  return Math.max(1, Math.floor(limit))
}
