import { isRecord, type Fields } from '../../contracts/helpers/isRecord.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { remoteServerConnectionKey } from './remoteServerConnectionKey.ts'
import type { RemoteServer, StoredServersState } from './types.ts'

/*
 * Calculates what a window changed in the list of hosts and their options. Every window has a copy of the
 * stored list. Writing only the differences preserves what other windows have written in the meantime.
 */

export type ServerChange =
  | {
      kind: 'upsert'
      key: string
      fields: Fields
      /** Fields that were removed. */
      unset: string[]
      /** Set if the access token has changed. */
      bearer?: string
      /**
       * Whether this adds a new server, with `fields` as its whole record. Other changes only apply to a
       * server that is still in the stored list, because another window may have removed it.
       */
      isWhole: boolean
    }
  | { kind: 'remove'; key: string; desktopId: string }
  /** A new pairing, which replaces everything that was stored for the host. */
  | { kind: 'pair'; key: string; server: RemoteServer }

/** Changes a whole field, or a single entry if the field is a map. Without a value, it is deleted. */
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

/** Returns the changes of all stored fields except for `servers`, which `diffServer` compares. */
export function diffFields(known: object, next: object): FieldChange[] {
  const [before, after] = [known as Fields, next as Fields]
  return changedKeys(before, after).flatMap((field) => {
    if (field === 'servers') return []
    const [old, value] = [before[field], after[field]]
    if (!isRecord(old) || !isRecord(value)) return [{ field, value }]
    return changedKeys(old, value).map((entry) => ({ field, entry, value: value[entry] }))
  })
}

/**
 * Returns the differences between two records of a server, except for the access token. Removed fields are
 * undefined.
 */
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

/**
 * Returns a key for each changed host and field. The keys are used to count the writes of each that are still
 * running.
 */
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
