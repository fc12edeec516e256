import { bridgeCancellationError } from './bridgeErrors.ts'

interface Waiter {
  readonly isControl: boolean
  readonly admit: () => void
}

/**
 * Limits the number of concurrent requests. Some slots are reserved for control requests, which are for
 * tokens, tickets and messages to agents.
 */
export class BridgeSlots {
  readonly #max: number
  readonly #maxOrdinary: number
  readonly #waiting = new Set<Waiter>()
  #active = 0

  constructor(maxConcurrent: number) {
    this.#max = Math.max(1, Math.floor(maxConcurrent))
    this.#maxOrdinary = this.#max - Math.min(4, Math.floor(this.#max / 8))
  }

  /** Waits for a free slot. Resolves with a function that releases it. Calling that again is a no-op. */
  acquire(isControl: boolean, signal: AbortSignal | undefined): Promise<() => void> {
    if (signal?.aborted) return Promise.reject(bridgeCancellationError())
    return new Promise((resolve, reject) => {
      const giveUp = () => {
        this.#waiting.delete(waiter)
        reject(bridgeCancellationError())
      }
      const admit = () => {
        signal?.removeEventListener('abort', giveUp)
        resolve(this.#takeSlot())
      }
      const waiter = { isControl, admit }
      signal?.addEventListener('abort', giveUp, { once: true })
      this.#waiting.add(waiter)
      this.#drain()
    })
  }

  #takeSlot(): () => void {
    let isHeld = true
    this.#active++
    return () => {
      if (isHeld) this.#active--
      isHeld = false
      this.#drain()
    }
  }

  #drain(): void {
    while (this.#active < this.#max) {
      const waiting = [...this.#waiting]
      const next =
        waiting.find(({ isControl }) => isControl) ?? (this.#active < this.#maxOrdinary && waiting[0])
      if (!next) return
      this.#waiting.delete(next)
      next.admit()
    }
  }
}
