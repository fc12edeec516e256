import { newSecret } from './secrets.ts'

/** More than all clients together use before they expire. */
const MAX_ISSUED = 10_000

/** Short-lived secrets for requests that cannot carry a header, such as sockets and images. */
export type Tickets<Grant> = {
  issue(grant: Grant): string
  /** What the ticket grants, or nothing when it is unknown, too old or used up. */
  redeem(ticket: string | null): Grant | undefined
}

export function createTickets<Grant>(options: { lifetimeMs: number; once: boolean }): Tickets<Grant> {
  const issued = new Map<string, { grant: Grant; expiresAt: number }>()
  return {
    issue(grant) {
      const now = Date.now()
      // Tickets are kept in the order of issue, so the old ones come first.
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
