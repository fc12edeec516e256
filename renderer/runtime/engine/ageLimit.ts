/** Acts when the oldest of the things that wait somewhere has waited too long. */
export class AgeLimit {
  readonly #limitMs: number
  readonly #oldest: () => number | undefined
  readonly #onExceeded: () => void
  #timer: ReturnType<typeof setTimeout> | undefined

  /** `oldest` tells since when (`performance.now()`) the oldest thing waits; nothing when none does. */
  constructor(limitMs: number, oldest: () => number | undefined, onExceeded: () => void) {
    this.#limitMs = limitMs
    this.#oldest = oldest
    this.#onExceeded = onExceeded
  }

  /** To be called when something began or ceased to wait. */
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

  /** A busy page runs its timers late, so this is also asked before new work is taken. */
  enforce(): void {
    const since = this.#oldest()
    if (since !== undefined && performance.now() - since >= this.#limitMs) this.#onExceeded()
  }

  stop(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}
