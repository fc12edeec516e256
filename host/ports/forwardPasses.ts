import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { hashSecret, newSecret } from '../http/secrets.ts'
import type { Sessions } from '../http/sessions.ts'
import type { Tickets } from '../http/tickets.ts'

const ENTRY_QUERY = 'quorvane-entry'
const COOKIE_PREFIX = 'quorvane-forward-'

/**
 * Controls who may see one forwarded port. Browsers need a pass, which is a cookie. It belongs to a paired
 * client, and ends with its pairing.
 */
export type Passes = {
  issueEntry(sessionId: string): string
  entryUrl(origin: string, entry: string): string
  /**
   * Exchanges the single-use ticket in the request's address for a pass, and returns the cookie. Returns
   * undefined without a valid ticket.
   */
  redeemEntry(request: IncomingMessage): string | undefined
  issue(sessionId: string): string
  /**
   * Returns the session to which the request's pass belongs. Also removes all passes from the request's
   * cookies, so that the program behind the port doesn't get them.
   */
  admit(request: IncomingMessage): string | undefined
  /** Closes the socket when the session's pairing ends. */
  hold(sessionId: string, socket: Duplex): void
  revoke(sessionId: string): void
}

export function createPasses(
  forwardId: string,
  entries: Tickets<string>,
  sessions: Pick<Sessions, 'exists'>,
): Passes {
  const name = COOKIE_PREFIX + forwardId
  const owners = new Map<string, string>()
  const sockets = new Map<Duplex, string>()
  const issue = (sessionId: string) => {
    const pass = newSecret()
    owners.set(hashSecret(pass), sessionId)
    return `${name}=${pass}`
  }
  return {
    issue,
    issueEntry: (sessionId) => entries.issue(sessionId),
    entryUrl: (origin, entry) => `${origin}/?${new URLSearchParams({ [ENTRY_QUERY]: entry })}`,
    redeemEntry({ url = '/' }) {
      // Any web page can make a browser request an address that `URL` can't parse, so only parse the query.
      const searchParams = new URLSearchParams(/\?([^#]*)/.exec(url)?.[1])
      const sessionId = entries.redeem(searchParams.get(ENTRY_QUERY))
      return sessionId !== undefined && sessions.exists(sessionId) ? issue(sessionId) : undefined
    },
    admit({ headers }) {
      const cookies = (headers.cookie ?? '').split(/;\s*/)
      const pass = cookies.find((cookie) => cookie.startsWith(`${name}=`))?.slice(name.length + 1)
      // Browsers send cookies to all ports, so remove the passes for every forwarded port. The program behind
      // this one must not get them.
      const others = cookies.filter((cookie) => cookie !== '' && !cookie.startsWith(COOKIE_PREFIX))
      if (others.length > 0) headers.cookie = others.join('; ')
      else delete headers.cookie
      const sessionId = pass === undefined ? undefined : owners.get(hashSecret(pass))
      return sessionId !== undefined && sessions.exists(sessionId) ? sessionId : undefined
    },
    hold(sessionId, socket) {
      // Browsers reuse a connection for many requests, so add the listener only once.
      if (!sockets.has(socket)) socket.once('close', () => sockets.delete(socket))
      sockets.set(socket, sessionId)
    },
    revoke(sessionId) {
      for (const [socket, owner] of sockets) if (owner === sessionId) socket.destroy()
    },
  }
}
