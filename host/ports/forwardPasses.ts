import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { hashSecret, newSecret } from '../http/secrets.ts'
import type { Sessions } from '../http/sessions.ts'
import type { Tickets } from '../http/tickets.ts'

const ENTRY_QUERY = 'quorvane-entry'
const COOKIE_PREFIX = 'quorvane-forward-'

/** Who may see one forwarded port. A pass belongs to a paired client, and ends with its pairing. */
export type Passes = {
  issueEntry(sessionId: string): string
  entryUrl(origin: string, entry: string): string
  /** A pass for whoever comes with an unused entry. */
  redeemEntry(request: IncomingMessage): string | undefined
  issue(sessionId: string): string
  /** Whether the request has a pass. Those of all forwards are taken out of it. */
  admit(request: IncomingMessage): string | undefined
  /** Ends it together with its pairing. */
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
      // Any page can have a browser ask for what is no address, so only the query is read.
      const searchParams = new URLSearchParams(/\?([^#]*)/.exec(url)?.[1])
      const sessionId = entries.redeem(searchParams.get(ENTRY_QUERY))
      return sessionId !== undefined && sessions.exists(sessionId) ? issue(sessionId) : undefined
    },
    admit({ headers }) {
      const cookies = (headers.cookie ?? '').split(/;\s*/)
      const pass = cookies.find((cookie) => cookie.startsWith(`${name}=`))?.slice(name.length + 1)
      // Cookies know no ports: the program behind this one would get the passes of all others.
      const others = cookies.filter((cookie) => cookie !== '' && !cookie.startsWith(COOKIE_PREFIX))
      if (others.length > 0) headers.cookie = others.join('; ')
      else delete headers.cookie
      const sessionId = pass === undefined ? undefined : owners.get(hashSecret(pass))
      return sessionId !== undefined && sessions.exists(sessionId) ? sessionId : undefined
    },
    hold(sessionId, socket) {
      // Browsers send many requests over one.
      if (!sockets.has(socket)) socket.once('close', () => sockets.delete(socket))
      sockets.set(socket, sessionId)
    },
    revoke(sessionId) {
      for (const [socket, owner] of sockets) if (owner === sessionId) socket.destroy()
    },
  }
}
