/** Calls `onExceeded` when the oldest item of a queue has waited for too long. */
export class AgeLimit {
  readonly #limitMs: number
  readonly #oldest: () => number | undefined
  readonly #onExceeded: () => void
  #timer: ReturnType<typeof setTimeout> | undefined

  /**
   * `oldest` returns when the oldest item was queued (`performance.now()`), or undefined if the queue is
   * empty.
   */
  constructor(limitMs: number, oldest: () => number | undefined, onExceeded: () => void) {
    this.#limitMs = limitMs
    this.#oldest = oldest
    this.#onExceeded = onExceeded
  }

  /** Call whenever an item is added to the queue or removed from it. */
  watch(): void {
    const since = this.#oldest()
    if (since === undefined) return this.stop()
    if (this.#timer !== undefined || this.#limitMs === Infinity) return
    this.#timer = setTimeout(
      () => {
        this.#timer = undefined
        this.enforce()
        this.watch()
      },
      Math.max(0, Math.ceil(since + this.#limitMs - performance.now())),
    )
  }

  /** Checks the limit now. Call it before adding work, since timers fire late on a busy page. */
  enforce(): void {
    const since = this.#oldest()
    if (since !== undefined && performance.now() - since >= this.#limitMs) this.#onExceeded()
  }

  stop(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}
