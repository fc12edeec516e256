import { isRecord, type Fields } from '../../contracts/helpers/isRecord.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { remoteServerConnectionKey } from './remoteServerConnectionKey.ts'
import type { RemoteServer, StoredServersState } from './types.ts'

/*
 * What a window changed in the list of hosts and its choices. Every window keeps a copy of the stored document; writing
 * only the differences leaves alone what other windows wrote meanwhile.
 */

export type ServerChange =
  | {
      kind: 'upsert'
      key: string
      fields: Fields
      /** Fields that are gone. */
      unset: string[]
      /** A new access token. */
      bearer?: string
      /** The server was not known before; otherwise one that is not in the document was removed elsewhere. */
      isWhole: boolean
    }
  | { kind: 'remove'; key: string; desktopId: string }
  /** A new pairing takes the place of what was stored for the host. */
  | { kind: 'pair'; key: string; server: RemoteServer }

/** A whole field, or one entry of a field that is a map. Without a value it goes. */
export type FieldChange = { field: string; entry?: string; value?: unknown }

export interface ServersChanges {
  servers: ServerChange[]
  fields: FieldChange[]
}

export function diffStoredServers(known: StoredServersState, next: StoredServersState): ServersChanges {
  const before = serversByKey(known.servers)
  const after = serversByKey(next.servers)
  return {
    servers: [
      ...[...after].flatMap(([key, server]) => diffServer(key, before.get(key), server)),
      ...[...before].flatMap(([key, { desktopId }]) =>
        after.has(key) ? [] : [{ kind: 'remove', key, desktopId } as const],
      ),
    ],
    fields: diffFields(known, next),
  }
}

/** Every field but the list of servers. */
export function diffFields(known: object, next: object): FieldChange[] {
  const [before, after] = [known as Fields, next as Fields]
  return changedKeys(before, after).flatMap((field) => {
    if (field === 'servers') return []
    const [old, value] = [before[field], after[field]]
    if (!isRecord(old) || !isRecord(value)) return [{ field, value }]
    return changedKeys(old, value).map((entry) => ({ field, entry, value: value[entry] }))
  })
}

/** What differs between two records of a server, the access token aside. A field that is gone is undefined. */
export function diffServerFields(known: RemoteServer, next: RemoteServer): Partial<RemoteServer> {
  const [before, after] = [known as unknown as Fields, next as unknown as Fields]
  const changed = changedKeys(before, after).filter((field) => field !== 'accessToken')
  return Object.fromEntries(changed.map((field) => [field, after[field]]))
}

export function applyFieldChanges<State extends object>(
  state: State,
  changes: readonly FieldChange[],
): State {
  const next = { ...state } as Fields
  for (const { field, entry, value } of changes) {
    if (entry === undefined) setOrDelete(next, field, value)
    else {
      const map = { ...(isRecord(next[field]) ? next[field] : {}) }
      setOrDelete(map, entry, value)
      next[field] = map
    }
  }
  return next as State
}

/** Names what a change touches. */
export function changeMarkers({ servers, fields }: ServersChanges): string[] {
  return [...servers.map(({ key }) => serverMarker(key)), ...fields.map(fieldMarker)]
}
export const serverMarker = (key: string) => JSON.stringify(['server', key])
export const fieldMarker = ({ field, entry }: FieldChange) => JSON.stringify([field, entry])

export function serversByKey(servers: readonly RemoteServer[]): Map<string, RemoteServer> {
  return new Map(servers.map((server) => [remoteServerConnectionKey(server), server]))
}

function diffServer(key: string, known: RemoteServer | undefined, next: RemoteServer): ServerChange[] {
  if (known === next) return []
  const { accessToken, ...whole } = next
  const bearer = accessToken && accessToken !== known?.accessToken ? { bearer: accessToken } : {}
  if (!known) return [{ kind: 'upsert', key, fields: whole, unset: [], ...bearer, isWhole: true }]
  const changed = Object.entries(diffServerFields(known, next))
  if (changed.length === 0 && !bearer.bearer) return []
  const fields = Object.fromEntries(changed.filter(([, value]) => value !== undefined))
  const unset = changed.flatMap(([field, value]) => (value === undefined ? field : []))
  return [{ kind: 'upsert', key, fields, unset, ...bearer, isWhole: false }]
}

function changedKeys(before: Fields, after: Fields): string[] {
  const keys = new Set([...Object.keys(before), ...Object.keys(after)])
  return [...keys].filter((key) => !isSameData(before[key], after[key]))
}

function setOrDelete(record: Fields, key: string, value: unknown): void {
  if (value === undefined) delete record[key]
  else record[key] = value
}
