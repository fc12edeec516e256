import type { HostSnapshot } from '../../contracts/records/hosts/catalogPages.ts'
import type { HostEnvironmentDescriptor } from '../../contracts/records/hosts/hostEnvironment.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { normalizeScopes } from '../../contracts/wire/scopes.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { mergeRowsById } from '../../runtime/catalogSync/rows.ts'
import { isTransientHostError } from '../../runtime/client/errors.ts'
import { disposeConnectedHost } from '../../runtime/connections/connectedHost.ts'
import { setConnectionResumePoint } from '../../runtime/connections/connectionSequences.ts'
import { getManagedAuthority } from '../../runtime/managed/authority.ts'
import { setKey } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { scheduleTokenRenewal } from '../clients/clientFor.ts'
import { setRemoteServerStatus } from '../clients/serverStatus.ts'
import { applyGitState } from '../connect/applySnapshot.ts'
import { describedServer, noteHostFlags, socketCapabilitiesOf } from '../connect/describedHost.ts'
import { startRemoteServerEventStream } from '../connect/eventSocket.ts'
import { refreshServer } from '../connect/refresh.ts'
import { applyRemoteRows } from '../rows/applyRemoteRows.ts'
import { removeServer } from '../servers/removeServer.ts'
import { remoteServerConnectionKey } from '../servers/remoteServerConnectionKey.ts'
import { rehydrateRemoteServers, remoteServers } from '../servers/state.ts'
import type { RemoteServer, RemoteServerRuntime, RemoteTransport } from '../servers/types.ts'
import { connectionIncarnation } from '../vault/connectionIncarnation.ts'
import { describe, findKnownPairing, isSamePlace, namesakesOf } from './findKnownPairing.ts'
import { normalizePairingEndpoint } from './pairingLink.ts'
import { readPairedHost, type PairedHost } from './readPairedHost.ts'
import { storePairingRecord, storePairingTokens } from './storePairing.ts'
import { unfinishedPairing } from './unfinishedPairing.ts'
import { checkHostUpdateInBackground } from '../servers/hostUpdates.ts'

export interface HostInvitation {
  endpoint: string
  credential: string
  /** The certificate that the host has to present. */
  certFingerprint?: string
  transport: RemoteTransport
}

/**
 * Exchanges a one-time credential for tokens, and adds the host to this client. If the same host is paired
 * twice at the same time, the later pairing wins. The earlier one stops, but still returns the host's record.
 */
export async function pairHost(invitation: HostInvitation): Promise<RemoteServer> {
  const endpoint = normalizePairingEndpoint(invitation.endpoint)
  const { certFingerprint, transport } = invitation
  const [{ grant, paired }] = await Promise.all([redeem(invitation, endpoint), readStores()])
  const { host, snapshot, agentStatuses, hostCapabilities, hostKey } = paired
  const { desktopId, identity } = host

  const own = await readOwnNamesake(desktopId)
  if (own && (!own.identity || own.identity.run === identity?.run)) {
    unfinishedPairing.forget()
    // Don't pair with this computer itself, because each thread would be listed twice.
    throw new Error(t("That's this computer. Its projects and threads are already here."))
  }
  const place = {
    desktopId,
    endpoint,
    transport,
    ...(hostKey && { hostKey }),
    ...(identity && { hostPlace: identity.place }),
  }
  const known = await findKnownPairing({ ...place, run: identity?.run })
  const namesake = known ? undefined : (namesakesOf(place, remoteServers.getState().servers)[0] ?? own)
  // If a host's data was copied to another machine, both hosts have the same id, so each needs its own key.
  const key = known ? remoteServerConnectionKey(known) : namesake ? crypto.randomUUID() : desktopId
  const incarnation = connectionIncarnation.begin(key)
  const isCurrent = () => connectionIncarnation.isCurrent(key, incarnation)
  const server: RemoteServer = {
    ...place,
    connectionId: key,
    recentHistoryCacheId: crypto.randomUUID(),
    label: chosenLabel(transport) ?? ownLabel(key, host.label),
    remoteLabel: host.label,
    accessToken: grant.accessToken,
    scopes: normalizeScopes(grant.scopes),
    ...describedServer(host),
    ...(certFingerprint && { certFingerprint }),
    ...(hostCapabilities && { hostCapabilities }),
  }
  const shown = { projects: snapshot.projects, threads: threadsWith(key, snapshot), agentStatuses }
  setRuntime(key, { status: 'connecting', ...shown })
  try {
    if (!(await storePairingTokens(server, grant.refreshToken, isCurrent))) return server
    disposeConnectedHost(key)
    noteHostFlags(key, host)
    if (!(await storePairingRecord(server, isCurrent))) return server
    unfinishedPairing.forget()
  } catch (error) {
    if (isCurrent()) setRemoteServerStatus(key, 'error', error instanceof Error ? error.message : undefined)
    throw error
  }
  scheduleTokenRenewal(key, grant.expiresAt)
  await addPairedHost(server, paired)
  await forgetFormerHosts(server)
  if (namesake) warnOfSameIdentity(server, namesake)
  return server
}

/**
 * Returns the description of this window's own back end if it has the same id as the host behind the pairing
 * link. The link may then lead to this computer itself. If the back end doesn't respond, returns an empty
 * description, and the caller assumes that the link does lead here.
 */
async function readOwnNamesake(desktopId: string): Promise<Partial<HostEnvironmentDescriptor> | undefined> {
  const authority = getManagedAuthority()
  return authority?.ref.hostDesktopId === desktopId ? ((await describe(authority.client)) ?? {}) : undefined
}

function warnOfSameIdentity({ label: host }: RemoteServer, { label: first = '' }: { label?: string }): void {
  toast.warning(t('{host} reports the same identity as {first}', { host, first }), {
    description: t(
      'It may be a copy, so both are kept. If {first} has moved there, remove the old entry from the list of hosts.',
      { first },
    ),
    timeout: 0,
    actionProps: {
      children: t('Open settings'),
      onPress: () => usePanelStore.getState().openSettingsSection('remoteServers'),
    },
  })
}

/**
 * Removes earlier hosts at the same address. A host that was set up again has a new id, so the old one can no
 * longer be reached.
 */
async function forgetFormerHosts(server: RemoteServer): Promise<void> {
  const isFormer = (other: RemoteServer) =>
    remoteServerConnectionKey(other) !== server.connectionId && isSamePlace(other, server)
  for (const former of remoteServers.getState().servers.filter(isFormer)) {
    await removeServer(remoteServerConnectionKey(former), { cascadeEnvironments: true })
  }
}

/** Returns the name that the user gave the machine when adding it. */
function chosenLabel(transport: RemoteTransport): string | undefined {
  if (transport.kind !== 'ssh') return undefined
  const { label, target } = transport.connection
  return label === target ? undefined : label
}

/**
 * Returns the name that the user gave the host before. Otherwise returns the host's own name, with a number
 * if it is already taken.
 */
function ownLabel(key: string, remoteLabel: string): string {
  const { servers } = remoteServers.getState()
  const before = servers.find((server) => remoteServerConnectionKey(server) === key)
  if (before?.remoteLabel !== undefined && before.label !== before.remoteLabel) return before.label
  const taken = new Set(servers.flatMap((server) => (server === before ? [] : server.label)))
  let label = remoteLabel
  for (let count = 2; taken.has(label); count += 1) label = `${remoteLabel} ${count}`
  return label
}

async function redeem({ credential, certFingerprint }: HostInvitation, endpoint: string) {
  const { clientFactory } = remoteServers.getState()
  const begun = unfinishedPairing.begin(endpoint, credential)
  const grant =
    begun.grant ??
    (await clientFactory(endpoint).exchangePairingCredential({
      credential,
      proof: begun.proof,
      ...(certFingerprint && { certFingerprint }),
    }))
  unfinishedPairing.keep({ ...begun, grant })
  const client = clientFactory(endpoint, grant.accessToken)
  if (certFingerprint) client.setCertFingerprintPin(certFingerprint)
  try {
    return { grant, paired: await readPairedHost(client, endpoint) }
  } catch (error) {
    if (!isTransientHostError(error)) unfinishedPairing.forget()
    throw error
  }
}

/**
 * Loads the stored hosts and projects before new ones are added. If they were loaded later, they would
 * overwrite the new ones.
 */
async function readStores(): Promise<void> {
  await Promise.all([
    remoteServers.persist.hasHydrated() || rehydrateRemoteServers(),
    useAppStore.persist.hasHydrated() || useAppStore.persist.rehydrate(),
  ])
}

/**
 * Returns the threads on the first page of the host's list. If the host was already paired, also returns the
 * known threads from later pages.
 */
function threadsWith(key: string, { threads, threadsNextCursor }: HostSnapshot): readonly Thread[] {
  const held = remoteServers.getState().runtime[key]?.threads
  return threadsNextCursor && held ? mergeRowsById(held, threads) : threads
}

async function addPairedHost(
  server: RemoteServer,
  { host, snapshot, agentStatuses }: PairedHost,
): Promise<void> {
  const key = remoteServerConnectionKey(server)
  const { projects, threads, threadsNextCursor, snapshotSeq, snapshotEpoch } = snapshot
  remoteServers.setState(({ servers, lastKnownProjects, hostWorkspaces }) => ({
    // The latest pairing comes last.
    servers: [...servers.filter((other) => remoteServerConnectionKey(other) !== key), server],
    lastKnownProjects: setKey({ ...lastKnownProjects }, key, projects),
    hostWorkspaces: setKey({ ...hostWorkspaces }, key, snapshot.workspaces),
  }))
  setRuntime(key, { status: 'connecting', projects, threads: threadsWith(key, snapshot), agentStatuses })
  applyRemoteRows(key, projects)
  applyRemoteRows(key, undefined, threads, {
    partial: Boolean(threadsNextCursor),
    servedThreadIds: new Set(threads.map(({ id }) => id)),
  })
  applyGitState(key, snapshot)
  // Start the event socket at the point where the projects and threads were read, so that it delivers all
  // events since then.
  setConnectionResumePoint(key, snapshotSeq, snapshotEpoch)
  await startRemoteServerEventStream(server, socketCapabilitiesOf(host))
  if (threadsNextCursor) void refreshServer(key, { includeAgentStatuses: false })
  checkHostUpdateInBackground(server)
}

function setRuntime(key: string, entry: RemoteServerRuntime): void {
  remoteServers.setState(({ runtime }) => ({ runtime: { ...runtime, [key]: entry } }))
}
