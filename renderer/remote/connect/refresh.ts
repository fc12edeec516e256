import { NEGOTIATED_READ_LIMITS } from '../../contracts/wire/readLimits.ts'
import { t } from '../../frame/text/t.ts'
import {
  applyCatalogSnapshot,
  isCatalogSyncRetired,
  resetCatalogSyncPasses,
  retireCatalogSync,
} from '../../runtime/catalogSync/catalogSync.ts'
import { catalogRemovalMark } from '../../runtime/catalogSync/removeRows.ts'
import { isTransientHostError } from '../../runtime/client/errors.ts'
import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { connectionSequenceGeneration } from '../../runtime/connections/connectionSequences.ts'
import { isConnectionLive } from '../../runtime/connections/hostEventSocketRegistry.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { catalogGeneration, hasInFlightCatalogIntents } from '../catalog/generations.ts'
import { requireClient } from '../clients/clientFor.ts'
import { applyHostFailure, classifyHostFailure } from '../clients/serverStatus.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import type { RefreshOptions, RemoteServer } from '../servers/types.ts'
import { applyAgentStatuses, readAgentStatuses } from './agentStatuses.ts'
import { applyBoundedSnapshot, applySnapshot } from './applySnapshot.ts'

/** All requests to refresh a host within this time result in a single read. */
const GATHER_MS = 250
const RETRY_MS = 2000
const PAGE_LIMIT = 100

interface Refresh {
  done: Promise<void>
}
interface ScheduledRefresh {
  timer: ReturnType<typeof setTimeout>
  includeAgentStatuses: boolean
}

/** The latest refresh of each host. Older ones don't apply their results. */
const running = new PerHost<Refresh>()
const scheduled = new PerHost<ScheduledRefresh>(({ timer }) => clearTimeout(timer))

/** Reads a host's projects, threads and agents. Never rejects; errors are shown in the host's status. */
export function refreshServer(
  key: string,
  { includeAgentStatuses = true }: RefreshOptions = {},
): Promise<void> {
  const server = findRemoteServer(remoteServers.getState(), key)
  if (!server) return Promise.resolve()
  const waiting = cancelScheduledRefresh(key)
  const refresh: Refresh = { done: Promise.resolve() }
  running.set(key, refresh)
  refresh.done = readHost(server, key, {
    includeAgentStatuses: includeAgentStatuses || waiting?.includeAgentStatuses === true,
    isCurrent: () => running.get(key) === refresh,
  }).finally(() => {
    if (running.get(key) === refresh) running.end(key)
  })
  return refresh.done
}

/**
 * Call when the host reported a change. A read that is already running may have missed it, so another one
 * follows.
 */
export function scheduleServerRefresh(key: string, options?: RefreshOptions): void {
  scheduleRefresh(key, GATHER_MS, options)
}

/** Hosts whose last read failed. They won't report the same changes again, so the read has to be repeated. */
const owed = new PerHost<true>()

export const noteOwedRefresh = (key: string): void => owed.set(key, true)

/**
 * Reads a host's projects and threads again if the last attempt failed. Call when the host is reachable
 * again.
 */
export function scheduleOwedRefresh(key: string): void {
  if (owed.get(key)) scheduleServerRefresh(key)
}

function scheduleRefresh(
  key: string,
  delayMs: number,
  { includeAgentStatuses = true }: RefreshOptions = {},
): void {
  const waiting = scheduled.get(key)
  if (waiting) {
    waiting.includeAgentStatuses ||= includeAgentStatuses
    return
  }
  const start = async () => {
    // Wait until the running read has finished. A busy host reports changes all the time, so if each one
    // started a new read, none would ever finish.
    await running.get(key)?.done
    // Pass `false` here, because `refreshServer` itself adds the options of the scheduled refresh.
    if (scheduled.get(key) === entry) await refreshServer(key, { includeAgentStatuses: false })
  }
  const entry = { includeAgentStatuses, timer: setTimeout(() => void start(), delayMs) }
  scheduled.set(key, entry)
}

/** Returns the canceled refresh, so that the caller can take over its options. */
export function cancelScheduledRefresh(key: string): ScheduledRefresh | undefined {
  const waiting = scheduled.get(key)
  scheduled.end(key)
  return waiting
}

interface HostRead {
  key: string
  client: RemoteHostClient
  generation: number
  /** Returns whether the user has moved or changed any projects or threads since the read began. */
  hasCatalogMoved: () => boolean
  /**
   * Returns false if the results are no longer needed, or if the host's event numbering has restarted, so
   * that it is unknown whether they are newer than the current data.
   */
  isUsable: () => boolean
}

async function readHost(
  { endpoint }: RemoteServer,
  key: string,
  { includeAgentStatuses, isCurrent }: { includeAgentStatuses: boolean; isCurrent: () => boolean },
): Promise<void> {
  const generation = connectionSequenceGeneration(key)
  const isUsable = () => {
    if (!isCurrent()) return false
    if (connectionSequenceGeneration(key) === generation) return true
    scheduleServerRefresh(key)
    return false
  }
  const { runtime } = remoteServers.getState()
  if (!runtime[key]) {
    const entry = { status: 'connecting', projects: [], threads: [] } as const
    remoteServers.setState({ runtime: { ...runtime, [key]: entry } })
  }
  if (runtime[key]?.status !== 'online') resetCatalogSyncPasses(key)
  const hasCatalogMoved = watchCatalog(key)
  try {
    const client = requireClient(key)
    // Show the projects and threads without waiting for the agents, which the host may still be detecting.
    const agents = includeAgentStatuses ? readAgentStatuses(client, endpoint) : undefined
    const isRead = await readRows({ key, client, generation, hasCatalogMoved, isUsable })
    if (isRead) owed.end(key)
    if (isRead && agents) await applyAgentStatuses(key, agents, isCurrent)
  } catch (error) {
    if (!isCurrent()) return
    const failure = classifyHostFailure(error, t("The host's data couldn't be read."))
    const message =
      failure.kind === 'protocol'
        ? t("The host sent data that this client can't read. Update both to the same version.")
        : failure.message
    applyHostFailure(key, { ...failure, message })
    noteOwedRefresh(key)
    // If the connection is lost, the next socket triggers a refresh, so don't schedule one.
    if (isTransientHostError(error) && isConnectionLive(key)) scheduleRefresh(key, RETRY_MS)
  }
}

async function readRows({ key, client, isUsable, ...options }: HostRead): Promise<boolean> {
  if (!isCatalogSyncRetired(key)) {
    const removalMark = catalogRemovalMark()
    const { negotiation, page } = await client.boundedShellSnapshot({
      order: 'manual',
      threadLimit: PAGE_LIMIT,
      summaries: false,
      ...NEGOTIATED_READ_LIMITS,
    })
    if (!isUsable()) return false
    if (negotiation === 'bounded') {
      applyBoundedSnapshot(key, page, options.generation)
      applyCatalogSnapshot(key, page, removalMark)
      return true
    }
    retireCatalogSync(key)
  }
  const snapshot = await client.snapshot({ threadListPageLimit: PAGE_LIMIT })
  if (!isUsable()) return false
  const { needsAnotherRead } = applySnapshot(key, snapshot, options)
  if (needsAnotherRead) scheduleServerRefresh(key, { includeAgentStatuses: false })
  return true
}

/**
 * Returns a function that checks whether the lists have been changed in this window since this call, so that
 * the host's answer may be older.
 */
function watchCatalog(key: string): () => boolean {
  const kinds = ['threads', 'projects'] as const
  const before = kinds.map((kind) => catalogGeneration(key, kind))
  return () =>
    kinds.some(
      (kind, index) => hasInFlightCatalogIntents(key, kind) || catalogGeneration(key, kind) !== before[index],
    )
}
