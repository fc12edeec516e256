import { randomUUID } from 'node:crypto'
import { PAIRING_TOKEN_LIFETIME_MS } from '../../renderer/contracts/wire/names.ts'
import { normalizeScopes, type Scope } from '../../renderer/contracts/wire/scopes.ts'
import type { Store } from '../store/openStore.ts'
import { HostError } from './hostError.ts'
import { hashSecret, newSecret } from './secrets.ts'
import type { Session } from './session.ts'
import { createTickets } from './tickets.ts'

export type TokenGrant = {
  accessToken: string
  expiresAt: string
  refreshToken: string
  refreshTokenExpiresAt: string
  scopes: readonly Scope[]
}

/** Who is paired with this host. Only hashes of tokens are stored, so pairings outlive a restart. */
export type Sessions = {
  /** A credential for one pairing, good for some minutes. It is kept in memory only. */
  issuePairingToken(): string
  pair(credential: string, wanted: readonly Scope[], label: string): TokenGrant
  refresh(refreshToken: string): TokenGrant
  authenticate(accessToken: string): Session | undefined
}

const ACCESS_LIFETIME_MS = 24 * 60 * 60_000
const REFRESH_LIFETIME_MS = 180 * 24 * 60 * 60_000

export function createSessions(store: Store): Sessions {
  const pairingTokens = createTickets<true>({ lifetimeMs: PAIRING_TOKEN_LIFETIME_MS, once: true })
  const addSession = store.prepare(
    'INSERT INTO sessions (id, label, scopes, refresh_hash, refresh_expires_at) VALUES (?, ?, ?, ?, ?)',
  )
  const extendSession = store.prepare('UPDATE sessions SET refresh_expires_at = ? WHERE id = ?')
  const sessionByRefresh = store.prepare(
    'SELECT id, scopes FROM sessions WHERE refresh_hash = ? AND refresh_expires_at > ?',
  )
  const addToken = store.prepare('INSERT INTO access_tokens (hash, session_id, expires_at) VALUES (?, ?, ?)')
  const dropOldTokens = store.prepare('DELETE FROM access_tokens WHERE expires_at < ?')
  const sessionByToken = store.prepare(`
    SELECT sessions.id, sessions.scopes, access_tokens.expires_at AS expiresAt
    FROM access_tokens JOIN sessions ON sessions.id = access_tokens.session_id
    WHERE access_tokens.hash = ? AND access_tokens.expires_at > ?`)

  function grant(sessionId: string, scopes: readonly Scope[], refreshToken: string): TokenGrant {
    const accessToken = newSecret()
    const now = Date.now()
    dropOldTokens.run(now)
    addToken.run(hashSecret(accessToken), sessionId, now + ACCESS_LIFETIME_MS)
    extendSession.run(now + REFRESH_LIFETIME_MS, sessionId)
    return {
      accessToken,
      expiresAt: new Date(now + ACCESS_LIFETIME_MS).toISOString(),
      refreshToken,
      refreshTokenExpiresAt: new Date(now + REFRESH_LIFETIME_MS).toISOString(),
      scopes,
    }
  }

  return {
    issuePairingToken: () => pairingTokens.issue(true),
    pair(credential, scopes, label) {
      if (!pairingTokens.redeem(credential)) {
        throw new HostError(
          401,
          'pairing_credential_refused',
          'This pairing link was used already or is too old. Make a new one where the host runs.',
        )
      }
      return store.transaction(() => {
        const id = randomUUID()
        const refreshToken = newSecret()
        addSession.run(id, label, JSON.stringify(scopes), hashSecret(refreshToken), 0)
        return grant(id, scopes, refreshToken)
      })
    },
    // The refresh token stays the same: a client whose answer was lost can ask once more.
    refresh(refreshToken) {
      const found = sessionByRefresh.get<{ id: string; scopes: string }>(hashSecret(refreshToken), Date.now())
      if (!found) {
        throw new HostError(401, 'refresh_token_refused', 'This client is no longer paired. Pair it again.')
      }
      return store.transaction(() => grant(found.id, parseScopes(found.scopes), refreshToken))
    },
    authenticate(accessToken) {
      const found = sessionByToken.get<{ id: string; scopes: string; expiresAt: number }>(
        hashSecret(accessToken),
        Date.now(),
      )
      return found && { ...found, scopes: parseScopes(found.scopes) }
    },
  }
}

const parseScopes = (scopes: string) => normalizeScopes(JSON.parse(scopes))
