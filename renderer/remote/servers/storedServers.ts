/*
 * Defines what the list of paired hosts looks like in storage and turns unknown stored data into a
 * valid state. `migrateRemoteServersPersistedState` checks the hosts one at a time and the maps
 * one by one, replacing what it can't read with an empty value or leaving it out. In the other
 * direction, `pickStoredServers` selects the part of the state to be stored.
 */
import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../contracts/kit.ts'
import { HostCapabilitiesSchema } from '../../contracts/records/hosts/hostCapabilities.ts'
import { ProjectSchema, WorkspaceSchema } from '../../contracts/records/projects/project.ts'
import { SshConnectionSchema } from '../../contracts/records/hosts/sshConnection.ts'
import { normalizeScopes } from '../../contracts/wire/scopes.ts'
import type { RemoteServer, StoredServersState } from './types.ts'

/** The key of the list of paired hosts in web storage. */
export const REMOTE_SERVERS_STORE = 'quorvane-remote-servers'
/**
 * The version of the format. A list that was created from the former product's data starts with version 0.
 */
export const REMOTE_SERVERS_VERSION = 1

/**
 * An `environment` without a `parent` is valid here, although `tokenSubjectOf` then finds no
 * tokens for it.
 */
export const RemoteTransportSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('direct') }),
    z.object({ kind: z.literal('ssh'), connection: SshConnectionSchema }),
    z.object({
      kind: z.literal('environment'),
      environmentId: nonEmpty,
      parent: z
        .discriminatedUnion('kind', [
          z.object({ kind: z.literal('connection'), connectionId: nonEmpty }),
          z.object({ kind: z.literal('managed'), hostDesktopId: nonEmpty }),
        ])
        .optional(),
      childDesktopId: nonEmpty.optional(),
    }),
  ]),
)

/** Keeps unknown fields, so that an older client doesn't delete what a newer one has stored. */
const StoredServerSchema = lazy(() =>
  z.looseObject({
    connectionId: nonEmpty.optional(),
    desktopId: nonEmpty,
    recentHistoryCacheId: nonEmpty.optional(),
    label: text,
    remoteLabel: text.optional(),
    endpoint: nonEmpty,
    accessToken: text.catch(''),
    scopes: z.unknown().transform(normalizeScopes),
    appVersion: text.optional().catch(undefined),
    platform: z.enum(['win32', 'darwin', 'linux']).optional().catch(undefined),
    hostMode: text.optional().catch(undefined),
    transport: RemoteTransportSchema.optional().catch(undefined),
    certFingerprint: text.optional().catch(undefined),
    hostKey: text.optional().catch(undefined),
    hostPlace: text.optional().catch(undefined),
    browserForwardAvailable: flag.optional().catch(undefined),
    memoryCatalogAvailable: flag.optional().catch(undefined),
    hostCapabilities: HostCapabilitiesSchema.optional().catch(undefined),
    isRefused: flag.optional().catch(undefined),
  }),
)

/**
 * The fallback covers the whole map. If it is missing, or one of its values fails the schema, this
 * map becomes `{}` while the other maps keep their contents.
 */
const byConnection = <Schema extends z.ZodType>(value: Schema) => z.record(text, value).catch({})

const StoredMapsSchema = lazy(() =>
  z.object({
    excludedProjectIds: byConnection(z.array(text)),
    projectWorkspaceIds: byConnection(z.record(text, text.nullable())),
    explicitProjectWorkspaceIds: byConnection(z.record(text, z.literal(true))),
    homeThreadWorkspaceIds: byConnection(text),
    hostWorkspaces: byConnection(z.array(WorkspaceSchema)),
    projectNameOverrides: byConnection(z.record(text, text)),
    lastKnownProjects: byConnection(z.array(ProjectSchema)),
  }),
)

/**
 * Also the first state of the store, before anything is loaded. Updates have to replace these
 * objects instead of changing them, since they are shared.
 */
export const emptyStoredServers: StoredServersState = {
  servers: [],
  excludedProjectIds: {},
  projectWorkspaceIds: {},
  explicitProjectWorkspaceIds: {},
  homeThreadWorkspaceIds: {},
  hostWorkspaces: {},
  projectNameOverrides: {},
  lastKnownProjects: {},
}

/**
 * Validates each part of a stored document separately, so that one damaged record doesn't affect the others.
 */
export function migrateRemoteServersPersistedState(stored: unknown): StoredServersState {
  // Anything but an object, such as `undefined` or a text, counts as an empty document and results
  // in no hosts and empty maps.
  const record = typeof stored === 'object' && stored !== null ? (stored as Record<string, unknown>) : {}
  // Keeps the order of the hosts, which the socket factory relies on to find the latest pairing.
  // If the second of three records is unreadable, the first and third remain, in that order.
  const servers = Array.isArray(record.servers) ? record.servers.flatMap(readServer) : []
  // This parse doesn't fail on damaged maps, because each has a fallback. The schema drops fields
  // it doesn't list, including the raw `servers`, so the spread can't overwrite the validated
  // list.
  return { servers, ...StoredMapsSchema.parse(record) }
}

/**
 * Leaves out the live state, which includes functions that can't be stored. A new stored field has
 * to be added here, to the empty state and to the schema.
 */
export function pickStoredServers(state: StoredServersState): StoredServersState {
  return {
    servers: state.servers,
    excludedProjectIds: state.excludedProjectIds,
    projectWorkspaceIds: state.projectWorkspaceIds,
    explicitProjectWorkspaceIds: state.explicitProjectWorkspaceIds,
    homeThreadWorkspaceIds: state.homeThreadWorkspaceIds,
    hostWorkspaces: state.hostWorkspaces,
    projectNameOverrides: state.projectNameOverrides,
    lastKnownProjects: state.lastKnownProjects,
  }
}

/**
 * Returns a list of one or none, which `flatMap` joins. A damaged field with a fallback doesn't
 * cost the record: the platform `freebsd` is read as undefined. A missing `desktopId` or
 * `endpoint` does.
 */
function readServer(stored: unknown): RemoteServer[] {
  const read = StoredServerSchema.safeParse(stored)
  return read.success ? [read.data] : []
}
