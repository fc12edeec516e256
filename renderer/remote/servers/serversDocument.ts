import type { PersistStorage, StorageValue } from 'zustand/middleware'
import {
  deleteVaultAccessToken,
  readVaultAccessToken,
  rememberVaultAccessToken,
  storeVaultAccessToken,
} from '../vault/accessTokens.ts'
import { withNamedLock } from '../vault/withNamedLock.ts'
import { readLegacyPairings } from './legacyPairings.ts'
import { remoteServerConnectionKey } from './remoteServerConnectionKey.ts'
import {
  applyFieldChanges,
  changeMarkers,
  diffFields,
  diffServerFields,
  diffStoredServers,
  fieldMarker,
  serverMarker,
  serversByKey,
  type FieldChange,
  type ServerChange,
  type ServersChanges,
} from './serversChanges.ts'
import { emptyStoredServers, migrateRemoteServersPersistedState } from './storedServers.ts'
import type { RemoteServer, StoredServersState } from './types.ts'

/** The list of paired hosts as it is in web storage. Unknown fields are preserved. */
type Envelope = { state: Record<string, unknown>; version?: number }
type StoredServer = Record<string, unknown> & {
  connectionId?: string
  desktopId: string
  accessToken?: unknown
}

/**
 * Changes that other windows have made to the list of paired hosts. If a field was removed, its new value is
 * undefined.
 */
export interface ForeignChanges {
  added: RemoteServer[]
  /**
   * The hosts whose records have changed. `isPairedAnew` means that another window has paired the host again
   * or changed its address, so this window's tokens may be outdated.
   */
  changed: { key: string; fields: Partial<RemoteServer>; isPairedAnew: boolean }[]
  removed: string[]
  fields: FieldChange[]
}

const noChanges: ServersChanges = { servers: [], fields: [] }
const joinChanges = (first: ServersChanges, then: ServersChanges): ServersChanges => ({
  servers: [...first.servers, ...then.servers],
  fields: [...first.fields, ...then.fields],
})

/**
 * The list of paired hosts in web storage, which all windows of the origin share. A window writes only its
 * own changes into the current document, so that windows never revert each other's changes. Access tokens are
 * moved to the vault; the document contains one only until the vault has stored it.
 */
export class SharedServersDocument implements PersistStorage<StoredServersState, void> {
  #name: string | undefined
  #version: number | undefined
  /**
   * The list of hosts as this window last read or wrote it, including the tokens in use. Undefined before the
   * first read.
   */
  #known: StoredServersState | undefined
  #unwritten = noChanges
  /** The number of running writes for each host or field, keyed by the results of `changeMarkers`. */
  readonly #pending = new Map<string, number>()

  getItem(name: string): Promise<StorageValue<StoredServersState> | null> {
    this.#name = name
    return this.#exclusively(async () => {
      const stored = readDocument(name)
      const legacy = stored ? [] : await readLegacyPairings()
      if (!stored && legacy.length === 0) {
        this.#known = emptyStoredServers
        return null
      }
      const state = stored
        ? migrateRemoteServersPersistedState(stored.state)
        : { ...emptyStoredServers, servers: legacy }
      const keys = new Set(state.servers.map(remoteServerConnectionKey))
      const moved = await Promise.all(state.servers.map((server) => moveTokenIntoVault(server, keys)))
      const hasMoved = moved.some(({ outcome }) => outcome === 'moved')
      const isPending = moved.some(({ outcome }) => outcome === 'refused')
      if (stored ? hasMoved : !isPending) {
        const tokens = new Map(moved.map(({ live, token }) => [remoteServerConnectionKey(live), token]))
        try {
          writeDocument(name, withStoredTokens(stored ?? { state: { ...state } }, tokens))
        } catch {
          // The storage is full. The next read tries to write the list of hosts again.
        }
      }
      this.#known = { ...state, servers: moved.map(({ live }) => live) }
      return {
        state: this.#known,
        ...(stored ? stored.version !== undefined && { version: stored.version } : { version: 0 }),
      }
    }).catch(() => null)
  }

  /**
   * Writes this window's changes to the stored list of hosts. Never throws: changes that couldn't be written
   * are included in the next write.
   */
  setItem(_name: string, { state, version }: StorageValue<StoredServersState>): void {
    // Before the first read, the store is still empty and would overwrite the user's data.
    if (!this.#known || !this.#name) return
    if (version !== undefined) this.#version = version
    const news = diffStoredServers(this.#known, state)
    this.#known = state
    if (news.servers.length === 0 && news.fields.length === 0) return
    const changes = joinChanges(this.#unwritten, news)
    this.#unwritten = noChanges
    this.#write(changes).catch(() => {
      this.#unwritten = joinChanges(changes, this.#unwritten)
    })
  }

  removeItem(name: string): void {
    this.#known = undefined
    this.#exclusively(async () => {
      const stored = readDocument(name)
      localStorage.removeItem(name)
      const servers = stored ? storedServers(stored) : []
      const keys = new Set(servers.flatMap((server) => [remoteServerConnectionKey(server), server.desktopId]))
      await Promise.all([...keys].map(deleteVaultAccessToken))
    }).catch(() => undefined)
  }

  /** Stores a new pairing. Rejects if that fails. */
  async commitPairing(server: RemoteServer): Promise<void> {
    if (!this.#name) throw new Error('Remote server storage is not initialized.')
    const key = remoteServerConnectionKey(server)
    await this.#write({ servers: [{ kind: 'pair', key, server }], fields: [] })
  }

  /** Marks a token as already stored, so that it isn't written again as a change. */
  acknowledgeBearer(key: string, accessToken: string): void {
    if (!this.#known) return
    const servers = this.#known.servers.map((server) =>
      remoteServerConnectionKey(server) === key ? { ...server, accessToken } : server,
    )
    this.#known = { ...this.#known, servers }
  }

  /** Reads a host's current record from web storage, where another window may have changed it. */
  durableServer(key: string): RemoteServer | undefined {
    const stored = this.#name ? readDocument(this.#name) : undefined
    return stored && serversByKey(migrateRemoteServersPersistedState(stored.state).servers).get(key)
  }

  /** Calls `apply` with the changes that other windows have made since the last read, if there are any. */
  reconcile(name: string, apply: (changes: ForeignChanges) => void): Promise<void> {
    return this.#exclusively(async () => {
      const stored = readDocument(name)
      const known = this.#known
      if (!stored || !known) return
      const state = migrateRemoteServersPersistedState(stored.state)
      const changes = await this.#foreignChanges(known, state)
      changes.fields = changes.fields.filter((change) => !this.#isPending(fieldMarker(change)))
      if (Object.values(changes).every((list: unknown[]) => list.length === 0)) return
      // Start from the latest `#known`, because this window may have changed its list of hosts in the
      // meantime.
      this.#known = applyForeignChanges(this.#known ?? known, changes)
      apply(changes)
    })
  }

  async #foreignChanges(known: StoredServersState, stored: StoredServersState): Promise<ForeignChanges> {
    const mine = serversByKey(known.servers)
    const theirs = serversByKey(stored.servers)
    const isPending = (key: string) => this.#isPending(serverMarker(key))
    const changes: ForeignChanges = {
      added: [],
      changed: [],
      removed: [...mine.keys()].filter((key) => !theirs.has(key) && !isPending(key)),
      fields: diffFields(known, stored),
    }
    for (const [key, server] of theirs) {
      if (isPending(key)) continue
      const before = mine.get(key)
      const fields = before ? diffServerFields(before, server) : {}
      if (before && Object.keys(fields).length === 0) continue
      // Each pairing gets a new `recentHistoryCacheId`, so a different id means that the host was paired
      // again. Records from older versions have no id. When such a record gets its first one, that isn't a
      // new pairing.
      const hasNewCache =
        before?.recentHistoryCacheId !== undefined && fields.recentHistoryCacheId !== undefined
      if (before && fields.endpoint === undefined && !hasNewCache) {
        changes.changed.push({ key, fields, isPairedAnew: false })
        continue
      }
      rememberVaultAccessToken(key, null)
      const accessToken = (await readVaultAccessToken(key)) ?? server.accessToken
      if (before) {
        const withToken = { ...fields, ...(accessToken && { accessToken }) }
        changes.changed.push({ key, fields: withToken, isPairedAnew: true })
      } else changes.added.push({ ...server, accessToken })
    }
    return changes
  }

  /**
   * Whether this window has changed a host or field, but hasn't written the change to storage yet. Its value
   * is then newer than the stored one.
   */
  #isPending(marker: string): boolean {
    return this.#pending.has(marker) || changeMarkers(this.#unwritten).includes(marker)
  }

  async #write(changes: ServersChanges): Promise<void> {
    const name = this.#name ?? ''
    const markers = changeMarkers(changes)
    for (const marker of markers) this.#pending.set(marker, (this.#pending.get(marker) ?? 0) + 1)
    try {
      await this.#exclusively(() => applyToDocument(name, this.#version, changes))
    } finally {
      for (const marker of markers) {
        const count = (this.#pending.get(marker) ?? 1) - 1
        if (count > 0) this.#pending.set(marker, count)
        else this.#pending.delete(marker)
      }
    }
  }

  #exclusively<Result>(task: () => Promise<Result>): Promise<Result> {
    return withNamedLock(`quorvane-store:${this.#name ?? ''}`, task)
  }
}

export function applyForeignChanges<State extends StoredServersState>(
  state: State,
  { added, changed, removed, fields }: ForeignChanges,
): State {
  const changedFields = new Map(changed.map((change) => [change.key, change.fields]))
  const kept = state.servers.flatMap((server) => {
    const key = remoteServerConnectionKey(server)
    if (removed.includes(key)) return []
    return changedFields.has(key) ? { ...server, ...changedFields.get(key) } : server
  })
  const keys = new Set(kept.map(remoteServerConnectionKey))
  const servers = [...kept, ...added.filter((server) => !keys.has(remoteServerConnectionKey(server)))]
  return { ...applyFieldChanges(state, fields), servers }
}

type MovedToken = {
  live: RemoteServer
  /**
   * The access token, if the vault couldn't store it. It then has to stay in the stored list of hosts.
   * Otherwise empty.
   */
  token: string
  outcome: 'moved' | 'refused' | 'none'
}

async function moveTokenIntoVault(server: RemoteServer, keys: ReadonlySet<string>): Promise<MovedToken> {
  const key = remoteServerConnectionKey(server)
  const { accessToken: token } = server
  if (token) {
    const isTaken = await storeVaultAccessToken(key, token)
    return { live: server, token: isTaken ? '' : token, outcome: isTaken ? 'moved' : 'refused' }
  }
  const stored =
    (await readVaultAccessToken(key)) ??
    // Earlier versions stored the token under the host's `desktopId`. Ignore that token if `desktopId` is now
    // the key of another host, because then it belongs to that host.
    (keys.has(server.desktopId) ? undefined : await readVaultAccessToken(server.desktopId))
  return { live: stored ? { ...server, accessToken: stored } : server, token: '', outcome: 'none' }
}

function withStoredTokens(document: Envelope, tokens: ReadonlyMap<string, string>): Envelope {
  const servers = storedServers(document).map((server) => ({
    ...server,
    accessToken: tokens.get(remoteServerConnectionKey(server)) ?? server.accessToken ?? '',
  }))
  return { ...document, state: { ...document.state, servers } }
}

async function applyToDocument(
  name: string,
  version: number | undefined,
  changes: ServersChanges,
): Promise<void> {
  const bearersInVault = new Set<string>()
  for (const change of changes.servers) {
    if (change.kind !== 'upsert' || !change.bearer) continue
    if (await storeVaultAccessToken(change.key, change.bearer)) bearersInVault.add(change.key)
  }
  const stored = readDocument(name) ?? { state: {} }
  let servers = storedServers(stored)
  for (const change of changes.servers) servers = applyServerChange(servers, change, bearersInVault)
  writeDocument(name, {
    ...stored,
    state: { ...applyFieldChanges(stored.state, changes.fields), servers },
    ...(version !== undefined && { version }),
  })
  for (const change of changes.servers) {
    if (change.kind !== 'remove') continue
    await deleteVaultAccessToken(change.key)
    const isUsed = servers.some(({ desktopId }) => desktopId === change.desktopId)
    if (change.desktopId !== change.key && !isUsed) await deleteVaultAccessToken(change.desktopId)
  }
}

function applyServerChange(
  servers: StoredServer[],
  change: ServerChange,
  bearersInVault: ReadonlySet<string>,
): StoredServer[] {
  const { key } = change
  const index = servers.findIndex((server) => remoteServerConnectionKey(server) === key)
  if (change.kind === 'remove') return servers.filter((_server, at) => at !== index)
  const before = servers[index]
  let next: StoredServer
  if (change.kind === 'pair') next = { ...change.server, accessToken: '' }
  else {
    // Another window has removed the server in the meantime, so drop this change.
    if (!before && !change.isWhole) return servers
    const storedToken = before?.accessToken ?? ''
    const { bearer } = change
    const keepsToken = !bearer || (!bearersInVault.has(key) && storedToken === bearer)
    next = { ...before, ...change.fields, accessToken: keepsToken ? storedToken : '' } as StoredServer
    for (const field of change.unset) delete next[field]
  }
  return before ? servers.with(index, next) : [...servers, next]
}

function storedServers({ state }: Envelope): StoredServer[] {
  return Array.isArray(state.servers) ? state.servers.filter(isStoredServer) : []
}

function isStoredServer(value: unknown): value is StoredServer {
  return typeof value === 'object' && value !== null && typeof (value as StoredServer).desktopId === 'string'
}

function readDocument(name: string): Envelope | undefined {
  try {
    const envelope = JSON.parse(localStorage.getItem(name) ?? 'null') as Partial<Envelope> | null
    return typeof envelope?.state === 'object' && envelope.state !== null ? (envelope as Envelope) : undefined
  } catch {
    return undefined // Treat blocked or damaged storage as empty.
  }
}

function writeDocument(name: string, document: Envelope): void {
  const text = JSON.stringify(document)
  if (text !== localStorage.getItem(name)) localStorage.setItem(name, text)
}
