import type { HostSnapshot } from '../../contracts/records/hosts/catalogPages.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { normalizeScopes } from '../../contracts/wire/scopes.ts'
import { t } from '../../frame/text/t.ts'
import { mergeRowsById } from '../../runtime/catalogSync/rows.ts'
import { isTransientHostError } from '../../runtime/client/errors.ts'
import { disposeConnectedHost } from '../../runtime/connections/connectedHost.ts'
import { setConnectionResumePoint } from '../../runtime/connections/connectionSequences.ts'
import { getManagedAuthority } from '../../runtime/managed/authority.ts'
import { setKey } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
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
import { normalizePairingEndpoint } from './pairingLink.ts'
import { readPairedHost, type PairedHost } from './readPairedHost.ts'
import { storePairingRecord, storePairingTokens } from './storePairing.ts'
import { unfinishedPairing } from './unfinishedPairing.ts'
import { checkHostUpdateInBackground } from '../servers/hostUpdates.ts'

export interface HostInvitation {
  endpoint: string
  credential: string
  /** The certificate that the host must show. */
  certFingerprint?: string
  transport: RemoteTransport
}

/**
 * Trades a one-time credential for tokens, and takes the host into this client. Of two pairings of one host the later
 * one counts; the other ends early, and both answer a record.
 */
export async function pairHost(invitation: HostInvitation): Promise<RemoteServer> {
  const endpoint = normalizePairingEndpoint(invitation.endpoint)
  const { certFingerprint, transport } = invitation
  const [{ grant, paired }] = await Promise.all([redeem(invitation, endpoint), readStores()])
  const { host, snapshot, agentStatuses, hostCapabilities } = paired

  const key = host.desktopId
  if (getManagedAuthority()?.ref.hostDesktopId === key) {
    unfinishedPairing.forget()
    // Each of its threads would be listed twice.
    throw new Error(t('That is this computer itself. Its projects and threads are here already.'))
  }
  const incarnation = connectionIncarnation.begin(key)
  const isCurrent = () => connectionIncarnation.isCurrent(key, incarnation)
  const server: RemoteServer = {
    connectionId: key,
    desktopId: key,
    recentHistoryCacheId: crypto.randomUUID(),
    label: chosenLabel(transport) ?? ownLabel(key, host.label),
    remoteLabel: host.label,
    endpoint,
    accessToken: grant.accessToken,
    scopes: normalizeScopes(grant.scopes),
    ...describedServer(host),
    transport,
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
  await takeIn(server, paired)
  await forgetFormerHosts(server)
  return server
}

/** A host that was set up anew has another id, and nothing answers for the old one at its address any more. */
async function forgetFormerHosts(server: RemoteServer): Promise<void> {
  const former = remoteServers
    .getState()
    .servers.filter((other) => other.desktopId !== server.desktopId && isSamePlace(other, server))
  for (const each of former) {
    await removeServer(remoteServerConnectionKey(each), { cascadeEnvironments: true })
  }
}

function isSamePlace(one: RemoteServer, other: RemoteServer): boolean {
  if (one.transport?.kind === 'ssh' && other.transport?.kind === 'ssh') {
    const [a, b] = [one.transport.connection, other.transport.connection]
    return a.target === b.target && a.port === b.port
  }
  return (
    one.transport?.kind === 'direct' && other.transport?.kind === 'direct' && one.endpoint === other.endpoint
  )
}

/** What the user called the machine when they added it. */
function chosenLabel(transport: RemoteTransport): string | undefined {
  if (transport.kind !== 'ssh') return undefined
  const { label, target } = transport.connection
  return label === target ? undefined : label
}

/** The name that the user gave it before; else the host's own, told apart from others of that name. */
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

/** What is stored comes first: read later, it would take the place of the new host and its rows. */
async function readStores(): Promise<void> {
  await Promise.all([
    remoteServers.persist.hasHydrated() || rehydrateRemoteServers(),
    useAppStore.persist.hasHydrated() || useAppStore.persist.rehydrate(),
  ])
}

/** A host that is paired anew still has the threads of its later pages. */
function threadsWith(key: string, { threads, threadsNextCursor }: HostSnapshot): readonly Thread[] {
  const held = remoteServers.getState().runtime[key]?.threads
  return threadsNextCursor && held ? mergeRowsById(held, threads) : threads
}

async function takeIn(server: RemoteServer, { host, snapshot, agentStatuses }: PairedHost): Promise<void> {
  const key = remoteServerConnectionKey(server)
  const { projects, threads, threadsNextCursor, snapshotSeq, snapshotEpoch } = snapshot
  remoteServers.setState(({ servers, lastKnownProjects, hostWorkspaces }) => ({
    // The newest pairing comes last.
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
  // The first socket goes on where the rows end.
  setConnectionResumePoint(key, snapshotSeq, snapshotEpoch)
  await startRemoteServerEventStream(server, socketCapabilitiesOf(host))
  if (threadsNextCursor) void refreshServer(key, { includeAgentStatuses: false })
  checkHostUpdateInBackground(server)
}

function setRuntime(key: string, entry: RemoteServerRuntime): void {
  remoteServers.setState(({ runtime }) => ({ runtime: { ...runtime, [key]: entry } }))
}
