/*
 * Lets clients pair, refresh their tokens, get a ticket for an event socket and end their session.
 * The token route needs no session yet: it exchanges a pairing credential or a refresh token for
 * tokens. The other two act on the session that the request was authenticated for.
 */
import * as z from 'zod'
import { nonEmpty, text } from '../../renderer/contracts/kit.ts'
import { DEFAULT_PAIRING_SCOPES, normalizeScopes } from '../../renderer/contracts/wire/scopes.ts'
import { describeClient } from './describeClient.ts'
import { post, type Route } from './route.ts'
import type { Session } from './session.ts'
import type { Sessions } from './sessions.ts'
import type { Tickets } from './tickets.ts'

const TokenRequestSchema = z.discriminatedUnion('grantType', [
  z.object({
    grantType: z.literal('pairing-token'),
    credential: nonEmpty,
    proof: nonEmpty.optional(),
    scopes: z.array(text).optional(),
    client: z.looseObject({ label: text.optional(), deviceType: text.optional() }).optional(),
  }),
  z.object({ grantType: z.literal('refresh_token'), refreshToken: nonEmpty }),
])

export function createSessionRoutes(sessions: Sessions, socketTickets: Tickets<Session>): Route[] {
  return [
    post('/oauth/token', 'ticket', '8 KB', TokenRequestSchema, ({ body, request }) => {
      if (body.grantType === 'refresh_token') return sessions.refresh(body.refreshToken)
      // These scopes are only a wish, since `pair` keeps just those that the link grants too. An
      // empty list counts as given, so it doesn't fall back to the defaults.
      const scopes = body.scopes ? normalizeScopes(body.scopes) : DEFAULT_PAIRING_SCOPES
      return sessions.pair(
        body.credential,
        scopes,
        describeClient(request.headers['user-agent'], body.client),
        body.proof,
      )
    }),
    post('/api/auth/websocket-ticket', 'session:read', '8 KB', z.unknown(), ({ session }) => ({
      ticket: socketTickets.issue(session),
    })),
    post('/api/auth/end-session', 'session:read', '8 KB', z.object({}), ({ session }) => {
      // This also ends the session for other windows that share it.
      sessions.revoke(session.id)
    }),
  ]
}
