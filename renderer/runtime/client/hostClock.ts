/*
 * Two machines rarely agree about the time, and by minutes where a virtual one has slept. What a host says about its
 * tickets' end counts by the host's clock, and so does the time at which a turn began.
 */

/** Less is as likely the way of the answer, and the header's whole seconds. */
const NOTICEABLE_MS = 3000

export class HostClock {
  #aheadMs = 0

  /** `date` is the header of an answer that has just come. */
  note(date: string | null): void {
    const aheadMs = Date.parse(date ?? '') - Date.now()
    // Times that are shown must not move a little with each answer.
    if (Number.isNaN(aheadMs) || Math.abs(aheadMs - this.#aheadMs) < NOTICEABLE_MS) return
    this.#aheadMs = Math.abs(aheadMs) < NOTICEABLE_MS ? 0 : aheadMs
  }

  /** A time of the host on this machine's clock. */
  toOwnTime(hostTimeMs: number): number {
    return hostTimeMs - this.#aheadMs
  }

  /** The same for a record with the end of a ticket. */
  withOwnExpiry<Ticket extends { expiresAt: string }>(ticket: Ticket): Ticket {
    const end = Date.parse(ticket.expiresAt)
    if (this.#aheadMs === 0 || Number.isNaN(end)) return ticket
    return { ...ticket, expiresAt: new Date(this.toOwnTime(end)).toISOString() }
  }
}
