import { AgeLimit } from './ageLimit.ts'
import { ClientEngineOverflowError } from './engineErrors.ts'

export interface FrameDecodePort<Frame> {
  /** Decodes a message. Resolves with undefined if the text isn't a valid frame. */
  decodeFrame(text: string): Promise<Frame | undefined>
  renew(): void
  dispose(): void
}

/**
 * `overflow`, `bytes` and `age` mean that messages arrived faster than they could be decoded, `worker` that
 * decoding itself failed.
 */
export type FramesUnavailableReason = 'overflow' | 'bytes' | 'age' | 'worker'

export interface FrameDecodeQueueOptions<Frame> {
  decode: FrameDecodePort<Frame>
  onFrame: (frame: Frame, bytes: number) => void
  /** Called when frames were lost. The owner has to drop the socket and read the state again. */
  onUnavailable: (reason: FramesUnavailableReason) => void
  /** Limits for the messages whose frames were not delivered yet. */
  maxPending?: number
  maxBytes?: number
  /** How long a message may wait before its decoding starts. */
  maxAgeMs?: number
  inFlight?: number
}

interface WaitingText {
  text: string
  place: number
  bytes: number
  queuedAt: number
}

/**
 * Decodes a socket's messages in parallel, and delivers their frames in the original order. If it exceeds its
 * limits, it drops everything and reports that once, instead of delivering frames with a gap.
 */
export class FrameDecodeQueue<Frame> {
  readonly #options: Required<FrameDecodeQueueOptions<Frame>>
  readonly #age: AgeLimit
  /** Incremented to invalidate all running decodes. */
  #generation = 0
  #isDisposed = false
  #unavailable: FramesUnavailableReason | undefined
  #waiting: WaitingText[] = []
  #decoding = 0
  readonly #decoded = new Map<number, { frame: Frame | undefined; bytes: number }>()
  #bytes = 0
  #nextPlace = 0
  #nextDelivery = 0

  constructor(options: FrameDecodeQueueOptions<Frame>) {
    this.#options = { maxPending: 4096, maxBytes: 16 * 1024 * 1024, maxAgeMs: 5000, inFlight: 8, ...options }
    this.#age = new AgeLimit(
      this.#options.maxAgeMs,
      () => this.#waiting[0]?.queuedAt,
      () => this.#giveUp('age'),
    )
  }

  get isUnavailable(): boolean {
    return this.#isDisposed || this.#unavailable !== undefined
  }

  get unavailableMessageReason(): FramesUnavailableReason | undefined {
    return this.#unavailable
  }

  get pendingCount(): number {
    return this.#waiting.length + this.#decoding + this.#decoded.size
  }

  get retainedBytes(): number {
    return this.#bytes
  }

  push(text: string): void {
    if (this.isUnavailable) return
    this.#age.enforce()
    if (this.isUnavailable) return
    const bytes = 2 * text.length
    if (this.pendingCount >= this.#options.maxPending) return this.#giveUp('overflow')
    if (this.#bytes + bytes > this.#options.maxBytes) return this.#giveUp('bytes')
    this.#waiting.push({ text, place: this.#nextPlace++, bytes, queuedAt: performance.now() })
    this.#bytes += bytes
    this.#pump()
    this.#age.watch()
  }

  /** Drops everything that belongs to the last socket. Call when a new one opens. */
  reset(): void {
    if (this.#isDisposed) return
    this.#forgetAll()
    this.#unavailable = undefined
    this.#options.decode.renew()
  }

  dispose(): void {
    if (this.#isDisposed) return
    this.#isDisposed = true
    this.#forgetAll()
    this.#options.decode.dispose()
  }

  #pump(): void {
    while (!this.isUnavailable && this.#decoding < this.#options.inFlight) {
      const next = this.#waiting.shift()
      if (!next) return
      this.#decoding++
      void this.#decode(next)
    }
  }

  async #decode({ text, place, bytes }: WaitingText): Promise<void> {
    const generation = this.#generation
    try {
      const frame = await this.#options.decode.decodeFrame(text)
      if (generation !== this.#generation) return
      this.#decoding--
      this.#decoded.set(place, { frame, bytes })
    } catch (error) {
      if (generation !== this.#generation) return
      return this.#giveUp(error instanceof ClientEngineOverflowError ? 'overflow' : 'worker')
    }
    this.#deliver()
    this.#pump()
    this.#age.watch()
  }

  #deliver(): void {
    for (;;) {
      const next = this.#decoded.get(this.#nextDelivery)
      if (!next) return
      this.#decoded.delete(this.#nextDelivery++)
      this.#bytes -= next.bytes
      if (next.frame === undefined) continue
      try {
        // Update the queue before this call, because the callback may dispose or reset it.
        this.#options.onFrame(next.frame, next.bytes)
      } catch {
        // A frame that its consumer can't handle must not block the following ones.
      }
    }
  }

  #giveUp(reason: FramesUnavailableReason): void {
    if (this.isUnavailable) return
    this.#unavailable = reason
    this.#forgetAll()
    this.#options.decode.renew()
    this.#options.onUnavailable(reason)
  }

  #forgetAll(): void {
    this.#generation++
    this.#waiting = []
    this.#decoding = 0
    this.#decoded.clear()
    this.#bytes = 0
    this.#nextPlace = 0
    this.#nextDelivery = 0
    this.#age.stop()
  }
}
