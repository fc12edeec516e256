import { AgeLimit } from './ageLimit.ts'
import { ClientEngineOverflowError } from './engineErrors.ts'

export interface FrameDecodePort<Frame> {
  /** Nothing for a text that is no frame. */
  decodeFrame(text: string): Promise<Frame | undefined>
  renew(): void
  dispose(): void
}

/** `overflow`, `bytes` and `age`: the socket brought more than could be decoded. `worker`: decoding itself failed. */
export type FramesUnavailableReason = 'overflow' | 'bytes' | 'age' | 'worker'

export interface FrameDecodeQueueOptions<Frame> {
  decode: FrameDecodePort<Frame>
  onFrame: (frame: Frame, bytes: number) => void
  /** Frames are missing from here on: drop the socket and read the state again. */
  onUnavailable: (reason: FramesUnavailableReason) => void
  /** Of texts whose frames were not delivered yet. */
  maxPending?: number
  maxBytes?: number
  /** How long a text may wait until its decoding begins. */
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
 * Decodes the texts of a socket, several at once, and delivers their frames in the order of arrival. When that
 * can't be done within the limits it gives up as a whole, once, rather than deliver frames with a hole.
 */
export class FrameDecodeQueue<Frame> {
  readonly #options: Required<FrameDecodeQueueOptions<Frame>>
  readonly #age: AgeLimit
  /** Raised to make whatever is being decoded worthless. */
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

  /** For a new socket. */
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
        // May end or reset this queue, after which nothing is decoded any more.
        this.#options.onFrame(next.frame, next.bytes)
      } catch {
        // One frame that its reader can't handle must not hold up the others.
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
