import { HostError } from '../http/hostError.ts'
import { hashSecret, newSecret } from '../http/secrets.ts'
import type { Session } from '../http/session.ts'
import type { Sessions } from '../http/sessions.ts'

const LIFETIME_MS = 10 * 60_000
const MAX_GRANTS = 10_000

type Grant = { environmentId: string; session: Session; expiresAt: number }
type Ticket = { ticket: string; expiresAt: string }

/**
 * Tickets for requests to a remote machine's host that can't carry this host's authorization header: sockets,
 * images, audio and video.
 */
export type ParentTickets = {
  issue(environmentId: string, session: Session): Ticket
  renew(environmentId: string, ticket: string): Ticket
  release(ticket: string): void
  /**
   * Returns the session for which the ticket was issued. A ticket can be used repeatedly, because media
   * players request a file in pieces.
   */
  ownerOf(environmentId: string, ticket: string | null): Session | undefined
}

export function createParentTickets(sessions: Sessions): ParentTickets {
  const grants = new Map<string, Grant>()

  function find(environmentId: string, ticket: string): Grant | undefined {
    const grant = grants.get(hashSecret(ticket))
    const isGood =
      grant?.environmentId === environmentId &&
      grant.expiresAt > Date.now() &&
      sessions.exists(grant.session.id)
    return isGood ? grant : undefined
  }
  function keep(ticket: string, grant: Omit<Grant, 'expiresAt'>): Ticket {
    const expiresAt = Date.now() + LIFETIME_MS
    for (const [key, old] of grants) {
      if (old.expiresAt >= Date.now() && grants.size < MAX_GRANTS) break
      grants.delete(key)
    }
    grants.delete(hashSecret(ticket)) // A renewed ticket moves to the end, behind the older ones.
    grants.set(hashSecret(ticket), { ...grant, expiresAt })
    return { ticket, expiresAt: new Date(expiresAt).toISOString() }
  }
  return {
    issue: (environmentId, session) => keep(newSecret(), { environmentId, session }),
    renew(environmentId, ticket) {
      const grant = find(environmentId, ticket)
      if (!grant) throw new HostError(401, 'ticket_expired', 'This ticket has expired.')
      return keep(ticket, grant)
    },
    release: (ticket) => void grants.delete(hashSecret(ticket)),
    ownerOf: (environmentId, ticket) => (ticket === null ? undefined : find(environmentId, ticket)?.session),
  }
}
