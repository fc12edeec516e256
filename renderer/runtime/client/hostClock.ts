/*
 * The clocks of two machines rarely agree, and can differ by minutes after a virtual machine was suspended.
 * The expiry of a host's tickets and the start times of turns use the host's clock, so they have to be
 * converted.
 */

/**
 * Smaller differences between the host's clock and this machine's are ignored. They can result from network
 * latency, and from the `Date` header, which contains only whole seconds.
 */
const NOTICEABLE_MS = 3000

export class HostClock {
  #aheadMs = 0

  /**
   * Compares the host's clock with this machine's. `date` is the `Date` header of a response that has just
   * arrived.
   */
  note(date: string | null): void {
    const aheadMs = Date.parse(date ?? '') - Date.now()
    // Keep the offset unless it changed noticeably, so that displayed times don't shift with every response.
    if (Number.isNaN(aheadMs) || Math.abs(aheadMs - this.#aheadMs) < NOTICEABLE_MS) return
    this.#aheadMs = Math.abs(aheadMs) < NOTICEABLE_MS ? 0 : aheadMs
  }

  /** Converts a time of the host to this machine's clock. */
  toOwnTime(hostTimeMs: number): number {
    return hostTimeMs - this.#aheadMs
  }

  /** Converts the expiry of a ticket to this machine's clock. */
  withOwnExpiry<Ticket extends { expiresAt: string }>(ticket: Ticket): Ticket {
    const end = Date.parse(ticket.expiresAt)
    if (this.#aheadMs === 0 || Number.isNaN(end)) return ticket
    return { ...ticket, expiresAt: new Date(this.toOwnTime(end)).toISOString() }
  }
}
