import { ClientEngineWorkerLink, type EngineAnswer, type EngineWorkerMode } from './clientEngineWorkerLink.ts'
import { doEngineWork } from './doEngineWork.ts'
import {
  ClientEngineDisposedError,
  ClientEngineOverflowError,
  ClientEngineProtocolError,
  ClientEngineSupersededError,
  ClientEngineTimeoutError,
  ClientEngineUnavailableError,
  UnsupportedJsonValueError,
} from './engineErrors.ts'
import { EngineLane, type EngineJob, type EngineLaneLimits } from './engineLane.ts'
import type { EngineResult, EngineWork } from './engineProtocol.ts'
import { projectJsonSize } from './jsonSize.ts'
import { PostedWorkLedger } from './postedWorkLedger.ts'
import { startEngineWorker, type StartEngineWorker } from './startEngineWorker.ts'

const MAX_JSON_BYTES = 64 * 1024 * 1024
/**
 * If the worker fails, the page itself parses texts up to this length, because that takes hardly any time.
 */
const INLINE_JSON_CHARS = 4096
const ANSWER_LIMIT_MS = 10_000
const HUNG_WORKER_MS = 10_000

export interface ClientEngineOptions {
  /** These limits apply to all queues of the engine together. */
  maxPending?: number
  maxBytes?: number
  maxInFlight?: number
  startWorker?: StartEngineWorker | undefined
}

/**
 * The client engine parses and serializes data in a worker. Each of its users, such as a socket, has a queue.
 */
export interface ClientEngineLane {
  readonly key: string
  readonly workerMode: EngineWorkerMode
  readonly pendingCount: number
  readonly retainedBytes: number
  decodeRemote(text: string): Promise<EngineResult<'decode-remote'>>
  decodeDesktopFrame(text: string): Promise<EngineResult<'decode-desktop-frame'>>
  /** Drops the pending work and reopens the queue after a failure. */
  renew(): void
  dispose(): void
  /**
   * Registers a callback for when the queue exceeds its limits and drops its work. Returns a function that
   * unregisters it.
   */
  addOverflowListener(listener: () => void): () => void
}

/**
 * Runs expensive parsing and serialization in a worker, and protects the page if the worker is slow, hung or
 * missing. Without support for workers, the page does the work itself.
 */
export class ClientEngineHost {
  readonly #maxPending: number
  readonly #maxBytes: number
  readonly #maxInFlight: number
  readonly #link: ClientEngineWorkerLink
  readonly #owed = new PostedWorkLedger(HUNG_WORKER_MS, () => this.#failWorker())
  /**
   * The queue for single jobs. It has no owner that could reopen it after a failure, so it is only closed
   * while there is no worker.
   */
  readonly #auxiliary: EngineLane
  readonly #keys = new Map<string, EngineLane>()
  #lanes: EngineLane[]
  #lastLane = 0
  readonly #posted = new Map<number, EngineJob>()
  #nextId = 1
  #isDisposed = false

  constructor(options: ClientEngineOptions = {}) {
    this.#maxPending = options.maxPending ?? 8192
    this.#maxBytes = options.maxBytes ?? 64 * 1024 * 1024
    this.#maxInFlight = options.maxInFlight ?? 128
    this.#auxiliary = this.#makeLane({
      maxPending: 8,
      maxBytes: MAX_JSON_BYTES,
      maxAgeMs: Infinity,
      inFlight: 4,
    })
    this.#lanes = [this.#auxiliary]
    this.#link = new ClientEngineWorkerLink(
      'startWorker' in options ? options.startWorker : startEngineWorker,
      {
        onResponse: (answer) => this.#receive(answer),
        onStaleResponse: (answer) => {
          if (answer.type !== 'overflow') this.#owed.release(answer.id)
        },
        onProtocolMismatch: () => {
          this.#rejectAll(new ClientEngineProtocolError())
          this.#link.retire({ isOutdated: true })
          this.#owed.clear()
        },
        onUnavailable: () => this.#failWorker(),
        onRecovered: () => {
          for (const lane of this.#lanes) if (lane.state === 'worker-failed') lane.state = 'open'
        },
      },
    )
  }

  get isWorkerSupported(): boolean {
    return !this.#isDisposed && this.#link.mode !== 'unsupported'
  }

  get workerMode(): EngineWorkerMode {
    return this.#link.mode
  }

  get isWorkerActive(): boolean {
    return this.#link.connect()
  }

  /** The size of the pending work, including abandoned work that the worker still has in memory. */
  get retainedBytes(): number {
    return this.#sum('bytes') + this.#owed.bytes
  }

  get outstandingTransportBytes(): number {
    return this.#owed.bytes
  }

  get outstandingTransportCount(): number {
    return this.#owed.count
  }

  /** Creates a queue, and disposes an existing one with the same key. */
  createLane({ key, ...limits }: EngineLaneLimits & { key: string }): ClientEngineLane {
    const previous = this.#keys.get(key)
    if (previous) this.#disposeLane(key, previous)
    const lane = this.#makeLane(limits)
    if (this.#isDisposed) lane.state = 'disposed'
    else {
      this.#keys.set(key, lane)
      this.#lanes.push(lane)
    }
    const link = this.#link
    return {
      key,
      get workerMode() {
        return link.mode
      },
      get pendingCount() {
        return lane.pendingCount
      },
      get retainedBytes() {
        return lane.bytes
      },
      decodeRemote: (raw) => this.#decode(lane, { type: 'decode-remote', raw }),
      decodeDesktopFrame: (raw) => this.#decode(lane, { type: 'decode-desktop-frame', raw }),
      renew: () => {
        if (lane.state === 'disposed') return
        this.#failLane(lane, new ClientEngineSupersededError())
        lane.state = 'open'
        this.#pump()
      },
      dispose: () => this.#disposeLane(key, lane),
      addOverflowListener: (listener) => {
        lane.overflowListeners.add(listener)
        return () => lane.overflowListeners.delete(listener)
      },
    }
  }

  decodeRemote(raw: string): Promise<EngineResult<'decode-remote'>> {
    return this.#decode(this.#auxiliary, { type: 'decode-remote', raw })
  }

  async parseJson(raw: string): Promise<unknown> {
    const result = await this.#decode(this.#auxiliary, { type: 'parse-json', raw })
    if (!result.ok) throw new SyntaxError('Invalid JSON')
    return result.value
  }

  async stringifyJson(value: unknown): Promise<string> {
    if (this.#isDisposed) throw new ClientEngineDisposedError()
    const size = projectJsonSize(value, Math.min(this.#maxBytes, MAX_JSON_BYTES))
    if (!size.ok) throw new UnsupportedJsonValueError(size.reason)
    const work = { type: 'stringify-json', value } as const
    const result = (await this.#run(this.#auxiliary, work, size.bytes)) as EngineResult<'stringify-json'>
    if (!result.ok) throw new TypeError('Cannot stringify value')
    return result.json
  }

  /** Rejects all pending work. The queues stay open. */
  reset(error: Error = new Error('Client engine reset')): void {
    this.#link.raiseGeneration()
    this.#rejectAll(error)
    this.#link.announceGeneration()
  }

  dispose(): void {
    this.#isDisposed = true
    this.#rejectAll(new ClientEngineDisposedError())
    this.#link.dispose()
    this.#owed.clear()
    for (const lane of this.#lanes) {
      lane.state = 'disposed'
      lane.overflowListeners.clear()
    }
    this.#lanes = []
    this.#keys.clear()
  }

  #makeLane(limits: EngineLaneLimits): EngineLane {
    return new EngineLane(limits, (lane) => {
      this.#failLane(lane, new ClientEngineTimeoutError('Client engine queue age exceeded'))
      this.#pump()
    })
  }

  #decode<Work extends EngineWork & { raw: string }>(
    lane: EngineLane,
    work: Work,
  ): Promise<EngineResult<Work['type']>> {
    return this.#run(lane, work, 2 * work.raw.length) as Promise<EngineResult<Work['type']>>
  }

  async #run(lane: EngineLane, work: EngineWork, bytes: number): Promise<EngineResult> {
    if (lane.state === 'disposed') throw new ClientEngineDisposedError()
    // If the worker failed, this queue for single jobs stays closed until there is a new worker. Start one
    // here, because after too many failures that no longer happens automatically.
    if (lane === this.#auxiliary) this.#link.connect()
    this.#requireOpen(lane, work)
    if (!this.#link.connect()) {
      if (this.#link.mode === 'unsupported' || isDoneInline(work)) return doEngineWork(work)
      throw new ClientEngineUnavailableError()
    }
    lane.age.enforce()
    this.#requireOpen(lane, work)
    this.#requireRoom(lane, bytes)
    return new Promise((resolve, reject) => {
      lane.add({ id: this.#nextId++, lane, work, bytes, queuedAt: performance.now(), resolve, reject })
      this.#pump()
    })
  }

  #requireOpen(lane: EngineLane, work: EngineWork): void {
    if (lane.state === 'open' || isDoneInline(work)) return
    throw new ClientEngineUnavailableError('lane failed; resync required')
  }

  #requireRoom(lane: EngineLane, bytes: number): void {
    if (lane.pendingCount >= lane.maxPending) throw this.#overflow(lane, 'lane count')
    if (lane.bytes + bytes > lane.maxBytes) throw this.#overflow(lane, 'lane bytes')
    const count = this.#sum('pendingCount')
    if (count + this.#owed.count >= this.#maxPending) {
      throw count < this.#maxPending
        ? this.#refuseHungWorker('engine retained-work count')
        : this.#overflow(lane, 'engine backlog')
    }
    const wanted = this.#sum('bytes') + bytes
    if (wanted + this.#owed.bytes > this.#maxBytes) {
      throw wanted <= this.#maxBytes
        ? this.#refuseHungWorker('engine retained-work bytes')
        : this.#overflow(lane, 'engine bytes')
    }
  }

  #sum(of: 'pendingCount' | 'bytes'): number {
    return this.#lanes.reduce((sum, lane) => sum + lane[of], 0)
  }

  #overflow(lane: EngineLane, budget: string): Error {
    const error = new ClientEngineOverflowError(budget)
    this.#failLane(lane, error)
    for (const listener of lane.overflowListeners) {
      try {
        listener()
      } catch {
        // A failing listener must not affect the others.
      }
    }
    this.#pump()
    return error
  }

  /** Restarts the worker if work that it never answered has used up the limits for pending work. */
  #refuseHungWorker(budget: string): Error {
    const error = new ClientEngineUnavailableError(
      `${budget} exhausted by unconsumed posted work; retiring worker`,
    )
    this.#failWorker(error)
    return error
  }

  #pump(): void {
    while (this.#link.hasWorker && this.#posted.size < this.#maxInFlight) {
      const job = this.#nextLane()?.takeNext()
      if (!job) return
      this.#posted.set(job.id, job)
      job.timer = setTimeout(() => this.#expire(job), ANSWER_LIMIT_MS)
      if (!this.#link.postWork(job.id, job.work)) return this.#failWorker()
    }
  }

  /** Selects the queues in turn, so that a busy socket can't starve the others. */
  #nextLane(): EngineLane | undefined {
    for (let step = 0; step < this.#lanes.length; step++) {
      this.#lastLane = (this.#lastLane + 1) % this.#lanes.length
      const lane = this.#lanes[this.#lastLane]
      lane?.age.enforce()
      if (lane?.canPost) return lane
    }
    return undefined
  }

  #receive(answer: EngineAnswer): void {
    if (answer.type === 'overflow') return this.#failWorker()
    const { v: _v, generation: _generation, id, type: _type, ...result } = answer
    const job = this.#posted.get(id)
    this.#link.acknowledge(id)
    if (!job) return this.#owed.release(id)
    this.#forget(job)
    job.lane.removePosted(job)
    job.resolve(result)
    this.#pump()
  }

  #expire(job: EngineJob): void {
    job.lane.removePosted(job)
    this.#giveUp(job)
    if (isDoneInline(job.work)) job.resolve(doEngineWork(job.work))
    else {
      job.reject(new ClientEngineTimeoutError())
      this.#failLane(job.lane, new ClientEngineTimeoutError())
    }
    this.#pump()
  }

  #forget(job: EngineJob): void {
    clearTimeout(job.timer)
    this.#posted.delete(job.id)
  }

  /**
   * Gives up a job that the worker may still process. The page will ignore the worker's answer, so
   * acknowledge it in advance.
   */
  #giveUp(job: EngineJob): void {
    this.#forget(job)
    this.#owed.reserve(job.id, job.bytes)
    this.#link.acknowledge(job.id)
  }

  #failLane(lane: EngineLane, error: Error): void {
    lane.state = lane === this.#auxiliary ? 'open' : 'failed'
    for (const job of lane.takeAll()) {
      if (this.#posted.has(job.id)) this.#giveUp(job)
      job.reject(error)
    }
  }

  #disposeLane(key: string, lane: EngineLane): void {
    if (lane.state === 'disposed') return
    this.#failLane(lane, new ClientEngineDisposedError())
    lane.state = 'disposed'
    lane.overflowListeners.clear()
    this.#lanes = this.#lanes.filter((other) => other !== lane)
    this.#keys.delete(key)
    this.#pump()
  }

  #rejectAll(error: Error, { finishSmallWork = false } = {}): void {
    for (const lane of this.#lanes) {
      for (const job of lane.takeAll()) {
        if (this.#posted.has(job.id)) {
          this.#forget(job)
          this.#owed.reserve(job.id, job.bytes)
        }
        if (finishSmallWork && isDoneInline(job.work)) job.resolve(doEngineWork(job.work))
        else job.reject(error)
      }
    }
  }

  #failWorker(error: Error = new ClientEngineUnavailableError()): void {
    this.#rejectAll(error, { finishSmallWork: true })
    for (const lane of this.#lanes) if (lane.state === 'open') lane.state = 'worker-failed'
    this.#link.retire()
    this.#owed.clear()
  }
}

function isDoneInline(work: EngineWork): boolean {
  return work.type === 'parse-json' && work.raw.length <= INLINE_JSON_CHARS
}
