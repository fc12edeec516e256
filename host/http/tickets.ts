import { newSecret } from './secrets.ts'

/** Limits memory. Clients never use this many tickets before they expire. */
const MAX_ISSUED = 10_000

/** Short-lived secrets for requests that can't carry a token header, such as WebSockets and images. */
export type Tickets<Grant> = {
  issue(grant: Grant): string
  /** Returns what the ticket grants, or undefined if it is unknown, expired or used up. */
  redeem(ticket: string | null): Grant | undefined
}

export function createTickets<Grant>(options: { lifetimeMs: number; once: boolean }): Tickets<Grant> {
  const issued = new Map<string, { grant: Grant; expiresAt: number }>()
  return {
    issue(grant) {
      const now = Date.now()
      // The map is in order of issue, so this deletes the oldest tickets, and stops at the first one to keep.
      for (const [ticket, { expiresAt }] of issued) {
        if (expiresAt > now && issued.size < MAX_ISSUED) break
        issued.delete(ticket)
      }
      const ticket = newSecret()
      issued.set(ticket, { grant, expiresAt: now + options.lifetimeMs })
      return ticket
    },
    redeem(ticket) {
      const found = ticket === null ? undefined : issued.get(ticket)
      if (!found || ticket === null) return undefined
      if (options.once || found.expiresAt <= Date.now()) issued.delete(ticket)
      return found.expiresAt > Date.now() ? found.grant : undefined
    },
  }
}
