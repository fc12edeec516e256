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

/** Requests that come within this time are served by one read. */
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

/** Only the newest refresh of a host writes what it read. */
const running = new PerHost<Refresh>()
const scheduled = new PerHost<ScheduledRefresh>(({ timer }) => clearTimeout(timer))

/** Reads a host's projects, threads and agents. Never rejects: what goes wrong shows in the host's status. */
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

/** After a change that the host told of. A read that runs already may have missed it, so another one follows. */
export function scheduleServerRefresh(key: string, options?: RefreshOptions): void {
  scheduleRefresh(key, GATHER_MS, options)
}

/** Hosts of which something wasn't read because that failed: nobody will tell again what was new in it. */
const owed = new PerHost<true>()

export const noteOwedRefresh = (key: string): void => owed.set(key, true)

/** When the host is there again. */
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
    // Superseding it each time would leave a busy host without any result.
    await running.get(key)?.done
    // The entry is still there, with all that was asked for meanwhile.
    if (scheduled.get(key) === entry) await refreshServer(key, { includeAgentStatuses: false })
  }
  const entry = { includeAgentStatuses, timer: setTimeout(() => void start(), delayMs) }
  scheduled.set(key, entry)
}

/** Answers what was scheduled, for whoever does it now. */
export function cancelScheduledRefresh(key: string): ScheduledRefresh | undefined {
  const waiting = scheduled.get(key)
  scheduled.end(key)
  return waiting
}

interface HostRead {
  key: string
  client: RemoteHostClient
  generation: number
  /** The user has moved or changed rows since the read began. */
  hasCatalogMoved: () => boolean
  /** False when nobody wants any more what was read, or can place it: the host's numbering was taken up anew. */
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
    // Rows are shown without waiting for agents, which a host may still be looking for.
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
        : failure.message // The host sent data that …
    applyHostFailure(key, { ...failure, message })
    noteOwedRefresh(key)
    // Otherwise the next socket sees to it.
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

/** Answers whether the lists were changed here since, so that what was read may be older than they are. */
function watchCatalog(key: string): () => boolean {
  const kinds = ['threads', 'projects'] as const
  const before = kinds.map((kind) => catalogGeneration(key, kind))
  return () =>
    kinds.some(
      (kind, index) => hasInFlightCatalogIntents(key, kind) || catalogGeneration(key, kind) !== before[index],
    )
}
