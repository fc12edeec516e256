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

/** What a pairing link grants to the client that opens it. */
export type Invitation = {
  /** All permissions that the client can get, whatever it requests. */
  scopes: readonly Scope[]
  /**
   * Whether the link is for a window of this machine's desktop app, which isn't listed as a paired device.
   */
  isWindow: boolean
}

export type PairingClient = {
  label: string
  /** The kind of client, shown to users. */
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

/** The clients paired with this host. Only hashes of their tokens are stored. Pairings survive restarts. */
export type Sessions = {
  /**
   * Creates a credential for pairing one client. It expires after a few minutes, and is only kept in memory.
   */
  issuePairingToken(invitation?: Partial<Invitation>): string
  /** Invalidates a pairing link that hasn't been used yet. */
  withdrawPairingToken(credential: string): void
  /**
   * Pairs a client. Each pairing link works only once, but the answer may get lost. So a client that sends
   * the same secret `proof` again gets its tokens again.
   */
  pair(credential: string, wanted: readonly Scope[], client: PairingClient, proof?: string): TokenGrant
  refresh(refreshToken: string): TokenGrant
  authenticate(accessToken: string): Session | undefined
  /** Returns the paired devices, newest first, without this machine's desktop windows. */
  listDevices(): PairedDevice[]
  /** Invalidates the session's tokens immediately. Returns false if the session doesn't exist. */
  revoke(sessionId: string): boolean
  exists(sessionId: string): boolean
  noteConnection(sessionId: string): void
  /** Called with the id of each revoked session. */
  onRevoked(listener: (sessionId: string) => void): void
  /** Called with each credential that was used for pairing. */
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
    SELECT sessions.id, sessions.scopes, sessions.is_window AS isWindow, access_tokens.expires_at AS expiresAt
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

  /** The refresh token doesn't change, so a client that lost the answer can retry. */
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
          "This pairing link was already used or has expired. Create a new one on the host's machine.",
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
      const found = sessionByToken.get<{ id: string; scopes: string; isWindow: number; expiresAt: number }>(
        hashSecret(accessToken),
        Date.now(),
      )
      return found && { ...found, scopes: parseScopes(found.scopes), isWindow: found.isWindow === 1 }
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
