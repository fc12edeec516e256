/**
 * Long-lived tokens are renewed this long before they expire, in case the host is unreachable for some
 * minutes.
 */
const MAX_LEAD_MS = 5 * 60_000
const RETRY_MS = 30_000
/** Timers can't wait longer than 24 days. Checking hourly also notices a corrected system clock sooner. */
const MAX_WAIT_MS = 60 * 60_000

/** Renews an access token before it expires. Call `schedule` with the expiry of each newly stored token. */
export class TokenRenewalTimer {
  readonly #renew: () => Promise<unknown>
  #expiresAt: number | undefined
  #dueAt: number | undefined
  #timer: ReturnType<typeof setTimeout> | undefined
  #isDisposed = false

  /** A renewal is retried only if `renew` rejects. */
  constructor(renew: () => Promise<unknown>) {
    this.#renew = renew
  }

  /**
   * Schedules the renewal of a token that expires at `expiry`, an ISO time. An invalid or past time cancels
   * it.
   */
  schedule(expiry: string | undefined | null): void {
    clearTimeout(this.#timer)
    this.#expiresAt = undefined
    this.#dueAt = undefined
    const remaining = Date.parse(expiry ?? '') - Date.now()
    if (this.#isDisposed || !(remaining > 0)) return
    this.#expiresAt = Date.now() + remaining
    this.#renewAt(this.#expiresAt - Math.min(MAX_LEAD_MS, remaining / 2))
  }

  dispose(): void {
    this.#isDisposed = true
    this.schedule(undefined)
  }

  #renewAt(dueAt: number): void {
    this.#dueAt = dueAt
    const wait = Math.min(MAX_WAIT_MS, Math.max(0, dueAt - Date.now()))
    this.#timer = setTimeout(() => {
      if (dueAt > Date.now()) this.#renewAt(dueAt)
      else void this.#runRenewal()
    }, wait)
  }

  async #runRenewal(): Promise<void> {
    this.#dueAt = undefined
    try {
      await this.#renew()
    } catch {
      // Don't retry if `schedule` was called for a newer token while this renewal was running.
      if (this.#dueAt !== undefined || this.#expiresAt === undefined) return
      const retryAt = Date.now() + RETRY_MS
      if (retryAt < this.#expiresAt) this.#renewAt(retryAt)
    }
  }
}
