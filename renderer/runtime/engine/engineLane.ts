import { AgeLimit } from './ageLimit.ts'
import type { EngineResult, EngineWork } from './engineProtocol.ts'

export interface EngineLaneLimits {
  /** The most jobs that may be queued, including those that the worker is processing. */
  maxPending?: number
  maxBytes?: number
  /** How long a job may wait before it is posted to the worker. */
  maxAgeMs?: number
  /** How many of the queue's jobs the worker may have at a time. */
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
 * A queue of jobs for the worker that parses data. Each user, such as a socket, has one. After losing work,
 * it rejects new jobs until its owner renews it, since a stream with a gap is useless to its reader. A queue
 * that failed only because of the worker reopens with the next worker.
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

  /** Removes the oldest waiting job from the queue, and counts it as sent to the worker. */
  takeNext(): EngineJob | undefined {
    const job = this.#waiting.shift()
    if (job) this.#posted.add(job)
    this.age.watch()
    return job
  }

  removePosted(job: EngineJob): void {
    if (this.#posted.delete(job)) this.#bytes -= job.bytes
  }

  takeAll(): EngineJob[] {
    const jobs = [...this.#waiting, ...this.#posted]
    this.#waiting.length = 0
    this.#posted.clear()
    this.#bytes = 0
    this.age.stop()
    return jobs
  }
}
