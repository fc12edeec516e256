import { AgeLimit } from './ageLimit.ts'
import type { EngineResult, EngineWork } from './engineProtocol.ts'

export interface EngineLaneLimits {
  /** Work that waits or is with the worker. */
  maxPending?: number
  maxBytes?: number
  /** How long work may wait before the worker gets it. */
  maxAgeMs?: number
  /** How much of it the worker has at a time. */
  inFlight?: number
}

export interface EngineJob {
  readonly id: number
  readonly lane: EngineLane
  readonly work: EngineWork
  readonly bytes: number
  readonly queuedAt: number
  readonly resolve: (result: EngineResult) => void
  readonly reject: (error: Error) => void
  timer?: ReturnType<typeof setTimeout>
}

/**
 * One user's work, in order. A lane that lost work takes no more until its owner has renewed it: what comes after a
 * hole is of no use to a reader of a stream. A lane that failed only with the worker opens again with the next one.
 */
export class EngineLane {
  readonly maxPending: number
  readonly maxBytes: number
  readonly maxInFlight: number
  readonly age: AgeLimit
  readonly overflowListeners = new Set<() => void>()
  state: 'open' | 'failed' | 'worker-failed' | 'disposed' = 'open'
  readonly #waiting: EngineJob[] = []
  readonly #posted = new Set<EngineJob>()
  #bytes = 0

  constructor(limits: EngineLaneLimits, onTooOld: (lane: EngineLane) => void) {
    this.maxPending = limits.maxPending ?? 4096
    this.maxBytes = limits.maxBytes ?? 16 * 1024 * 1024
    this.maxInFlight = limits.inFlight ?? 8
    const oldest = () => this.#waiting[0]?.queuedAt
    this.age = new AgeLimit(limits.maxAgeMs ?? 5000, oldest, () => onTooOld(this))
  }

  get pendingCount(): number {
    return this.#waiting.length + this.#posted.size
  }

  get bytes(): number {
    return this.#bytes
  }

  get canPost(): boolean {
    return this.state === 'open' && this.#waiting.length > 0 && this.#posted.size < this.maxInFlight
  }

  add(job: EngineJob): void {
    this.#waiting.push(job)
    this.#bytes += job.bytes
    this.age.watch()
  }

  /** The job that waited longest; it counts as posted from now on. */
  takeNext(): EngineJob | undefined {
    const job = this.#waiting.shift()
    if (job) this.#posted.add(job)
    this.age.watch()
    return job
  }

  removePosted(job: EngineJob): void {
    if (this.#posted.delete(job)) this.#bytes -= job.bytes
  }

  /** Empties the lane. */
  takeAll(): EngineJob[] {
    const jobs = [...this.#waiting, ...this.#posted]
    this.#waiting.length = 0
    this.#posted.clear()
    this.#bytes = 0
    this.age.stop()
    return jobs
  }
}
