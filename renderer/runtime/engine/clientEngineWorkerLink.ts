import {
  ENGINE_PROTOCOL_VERSION,
  type ClientEngineAnswer,
  type ClientEngineRequest,
  type EngineOverflowAnswer,
  type EngineWork,
  type EngineWorkAnswer,
} from './engineProtocol.ts'
import type { EngineWorkerPort, StartEngineWorker } from './startEngineWorker.ts'

/** The first delay after a failure. The usual cause, a script that can't be loaded, is often temporary. */
const FIRST_RESTART_MS = 250
/** The shortest interval between attempts to restart the worker because of new work. */
const RESTART_INTERVAL_MS = 5000
const MAX_RESTARTS_UNASKED = 5

const v = ENGINE_PROTOCOL_VERSION

export type EngineAnswer = EngineWorkAnswer | EngineOverflowAnswer
export type EngineWorkerMode = 'active' | 'unavailable' | 'unsupported'

export interface WorkerLinkHooks {
  onResponse: (answer: EngineAnswer) => void
  /** Receives answers to requests from before the last reset. */
  onStaleResponse: (answer: EngineAnswer) => void
  onProtocolMismatch: () => void
  onUnavailable: () => void
  onRecovered: () => void
}

/** Runs at most one worker, and restarts it after a failure. */
export class ClientEngineWorkerLink {
  readonly #start: StartEngineWorker | undefined
  readonly #hooks: WorkerLinkHooks
  #worker: EngineWorkerPort | undefined
  #state: 'untried' | 'active' | 'unavailable' = 'untried'
  #generation = 0
  #isOutdated = false
  #isDisposed = false
  #noStartBefore = 0
  #restartTimer: ReturnType<typeof setTimeout> | undefined
  #restarts = 0

  /** Without `start`, the mode is `unsupported` and no worker is ever started. */
  constructor(start: StartEngineWorker | undefined, hooks: WorkerLinkHooks) {
    this.#start = start
    this.#hooks = hooks
  }

  get mode(): EngineWorkerMode {
    if (this.#isDisposed) return 'unavailable'
    if (!this.#start) return 'unsupported'
    return this.#state === 'unavailable' ? 'unavailable' : 'active'
  }

  get hasWorker(): boolean {
    return this.#worker !== undefined
  }

  /** Starts a worker if none is running. Returns false if that isn't possible now. */
  connect(): boolean {
    if (this.#worker) return true
    if (this.#isDisposed || this.#isOutdated || !this.#start) return false
    if (this.#state === 'unavailable') {
      const now = performance.now()
      if (now < this.#noStartBefore) return false
      this.#noStartBefore = now + RESTART_INTERVAL_MS
    }
    return this.#startWorker(this.#start)
  }

  postWork(id: number, work: EngineWork): boolean {
    return this.#post({ v, generation: this.#generation, id, ...work })
  }

  acknowledge(id: number): void {
    this.#post({ v, generation: this.#generation, type: 'ack', id })
  }

  /** Invalidates everything that was posted to the worker before. */
  raiseGeneration(): void {
    this.#generation++
  }

  announceGeneration(): void {
    this.#post({ v, generation: this.#generation, type: 'reset' })
  }

  /**
   * Terminates the worker and schedules the start of a new one. With `isOutdated`, the worker's version
   * doesn't match the page. Then none is started, because a new one would have the same version.
   */
  retire({ isOutdated = false } = {}): void {
    this.#terminate()
    this.#generation++
    if (isOutdated) {
      this.#isOutdated = true
      return
    }
    this.#noStartBefore = performance.now() + FIRST_RESTART_MS
    this.#planRestart()
  }

  dispose(): void {
    this.#isDisposed = true
    clearTimeout(this.#restartTimer)
    this.#terminate()
  }

  #startWorker(start: StartEngineWorker): boolean {
    let worker: EngineWorkerPort | undefined
    const isCurrent = () => worker === this.#worker
    try {
      worker = start({
        message: (answer) => {
          if (isCurrent()) this.#receive(answer as ClientEngineAnswer | undefined)
        },
        failure: () => {
          if (isCurrent()) this.#hooks.onUnavailable()
        },
      })
    } catch {
      // Don't throw, because a page's security policy may forbid workers. Callers see that in `mode`.
      this.#state = 'unavailable'
      this.#planRestart()
      return false
    }
    this.#worker = worker
    this.#state = 'active'
    this.#noStartBefore = 0
    clearTimeout(this.#restartTimer)
    this.#restartTimer = undefined
    if (this.#generation > 0) this.announceGeneration()
    this.#hooks.onRecovered()
    return true
  }

  #receive(answer: ClientEngineAnswer | undefined): void {
    if (answer?.v !== v || answer.type === 'protocol-mismatch') return this.#hooks.onProtocolMismatch()
    if (answer.generation !== this.#generation) return this.#hooks.onStaleResponse(answer)
    this.#restarts = 0
    this.#hooks.onResponse(answer)
  }

  #post(request: ClientEngineRequest): boolean {
    try {
      this.#worker?.postMessage(request)
      return this.#worker !== undefined
    } catch {
      // Posting failed. The caller restarts the worker.
      return false
    }
  }

  #terminate(): void {
    this.#worker?.terminate()
    this.#worker = undefined
    this.#state = 'unavailable'
  }

  /**
   * Schedules a restart of the worker. New work would also start it, but queues that have failed accept none.
   * Gives up after several attempts.
   */
  #planRestart(): void {
    if (this.#isDisposed || this.#isOutdated || this.#restartTimer !== undefined) return
    if (this.#restarts >= MAX_RESTARTS_UNASKED) return
    const delay = Math.min(RESTART_INTERVAL_MS, FIRST_RESTART_MS * 2 ** this.#restarts++)
    this.#restartTimer = setTimeout(() => {
      this.#restartTimer = undefined
      if (!this.connect()) this.#planRestart()
    }, delay)
  }
}
