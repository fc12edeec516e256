import { randomUUID } from 'node:crypto'
import { PAIRING_TOKEN_LIFETIME_MS } from '../../renderer/contracts/wire/names.ts'
import { normalizeScopes, SCOPES, type Scope } from '../../renderer/contracts/wire/scopes.ts'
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

/** What a pairing link gives to whoever opens it. */
export type Invitation = {
  /** No client gets more, whatever it asks for. */
  scopes: readonly Scope[]
  /** For a window of this machine's own desktop, which is no device that the user paired. */
  isWindow: boolean
}

export type PairingClient = {
  label: string
  /** What kind of program it is, for people. */
  device: string
}

export type PairedDevice = {
  id: string
  label: string
  device: string
  scopes: readonly Scope[]
  expiresAt: number
  lastConnectedAt: number | null
}

/** Who is paired with this host. Only hashes of tokens are stored, so pairings outlive a restart. */
export type Sessions = {
  /** A credential for one pairing, good for some minutes. It is kept in memory only. */
  issuePairingToken(invitation?: Partial<Invitation>): string
  /** A link that was not used yet works no longer. */
  withdrawPairingToken(credential: string): void
  /**
   * With the same proof, which only that client knows, it can ask again: its answer may have been lost on the way, and the
   * link is used up.
   */
  pair(credential: string, wanted: readonly Scope[], client: PairingClient, proof?: string): TokenGrant
  refresh(refreshToken: string): TokenGrant
  authenticate(accessToken: string): Session | undefined
  /** Without this machine's own windows. The newest comes first. */
  listDevices(): PairedDevice[]
  /** Its tokens end at once. False when there is no such session. */
  revoke(sessionId: string): boolean
  exists(sessionId: string): boolean
  noteConnection(sessionId: string): void
  /** Tells of each session that was revoked. */
  onRevoked(listener: (sessionId: string) => void): void
  /** Tells of each credential that was used. */
  onPaired(listener: (credential: string) => void): void
}

type Link = Invitation & { isOpen: boolean; usedBy?: { proof: string; refreshToken: string } }

const ACCESS_LIFETIME_MS = 24 * 60 * 60_000
const REFRESH_LIFETIME_MS = 180 * 24 * 60 * 60_000

export function createSessions(store: Store): Sessions {
  const pairingTokens = createTickets<Link>({ lifetimeMs: PAIRING_TOKEN_LIFETIME_MS, once: false })
  const revocations: ((sessionId: string) => void)[] = []
  const pairings: ((credential: string) => void)[] = []
  const addSession = store.prepare(
    'INSERT INTO sessions (id, label, device, is_window, scopes, refresh_hash, refresh_expires_at) VALUES (?, ?, ?, ?, ?, ?, ?)',
  )
  const extendSession = store.prepare('UPDATE sessions SET refresh_expires_at = ? WHERE id = ?')
  const sessionByRefresh = store.prepare(
    'SELECT id, scopes FROM sessions WHERE refresh_hash = ? AND refresh_expires_at > ?',
  )
  const sessionById = store.prepare('SELECT id FROM sessions WHERE id = ? AND refresh_expires_at > ?')
  const devices = store.prepare(`
    SELECT id, label, device, scopes, refresh_expires_at AS expiresAt, last_connected_at AS lastConnectedAt
    FROM sessions WHERE is_window = 0 AND refresh_expires_at > ? ORDER BY rowid DESC`)
  const removeSession = store.prepare('DELETE FROM sessions WHERE id = ?')
  const dropOldSessions = store.prepare('DELETE FROM sessions WHERE refresh_expires_at <= ?')
  const noteConnection = store.prepare('UPDATE sessions SET last_connected_at = ? WHERE id = ?')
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

  /** The refresh token stays the same: a client whose answer was lost can ask once more. */
  function refresh(refreshToken: string): TokenGrant {
    const found = sessionByRefresh.get<{ id: string; scopes: string }>(hashSecret(refreshToken), Date.now())
    if (!found) {
      throw new HostError(401, 'refresh_token_refused', 'This client is no longer paired. Pair it again.')
    }
    return store.transaction(() => grant(found.id, parseScopes(found.scopes), refreshToken))
  }

  return {
    issuePairingToken: ({ scopes = SCOPES, isWindow = false } = {}) =>
      pairingTokens.issue({ scopes, isWindow, isOpen: true }),
    withdrawPairingToken(credential) {
      const link = pairingTokens.redeem(credential)
      if (link) link.isOpen = false
    },
    pair(credential, wanted, { label, device }, proof) {
      const link = pairingTokens.redeem(credential)
      if (link?.usedBy && link.usedBy.proof === proof) return refresh(link.usedBy.refreshToken)
      if (!link?.isOpen) {
        throw new HostError(
          401,
          'pairing_credential_refused',
          'This pairing link was used already or is too old. Make a new one where the host runs.',
        )
      }
      link.isOpen = false
      const scopes = wanted.filter((scope) => link.scopes.includes(scope))
      const granted = store.transaction(() => {
        const id = randomUUID()
        const refreshToken = newSecret()
        const hash = hashSecret(refreshToken)
        dropOldSessions.run(Date.now())
        addSession.run(id, label, device, link.isWindow ? 1 : 0, JSON.stringify(scopes), hash, 0)
        return grant(id, scopes, refreshToken)
      })
      if (proof !== undefined) link.usedBy = { proof, refreshToken: granted.refreshToken }
      for (const listener of pairings) listener(credential)
      return granted
    },
    refresh,
    authenticate(accessToken) {
      const found = sessionByToken.get<{ id: string; scopes: string; expiresAt: number }>(
        hashSecret(accessToken),
        Date.now(),
      )
      return found && { ...found, scopes: parseScopes(found.scopes) }
    },
    listDevices: () =>
      devices
        .all<Omit<PairedDevice, 'scopes'> & { scopes: string }>(Date.now())
        .map((device) => ({ ...device, scopes: parseScopes(device.scopes) })),
    revoke(sessionId) {
      if (Number(removeSession.run(sessionId).changes) === 0) return false
      for (const listener of revocations) listener(sessionId)
      return true
    },
    exists: (sessionId) => sessionById.get(sessionId, Date.now()) !== undefined,
    noteConnection: (sessionId) => void noteConnection.run(Date.now(), sessionId),
    onRevoked: (listener) => void revocations.push(listener),
    onPaired: (listener) => void pairings.push(listener),
  }
}

const parseScopes = (scopes: string) => normalizeScopes(JSON.parse(scopes))
