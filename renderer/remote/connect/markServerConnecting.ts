/*
 * Puts a host into the `connecting` state and shows its projects again from what is already in the
 * store, without asking the host.
 */
import { resetCatalogSyncPasses } from '../../runtime/catalogSync/catalogSync.ts'
import { clearUnreachableLatch } from '../clients/serverStatus.ts'
import { applyRemoteRows } from '../rows/applyRemoteRows.ts'
import { remoteServerConnectionKey } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServer } from '../servers/types.ts'

/** The host's projects stay in sight while it is being reached, as they were seen last. */
export function markServerConnecting(
  server: RemoteServer,
  { keepsKnownFailure }: { keepsKnownFailure: boolean },
): void {
  const key = remoteServerConnectionKey(server)
  const { runtime, lastKnownProjects } = remoteServers.getState()
  const known = runtime[key]
  clearUnreachableLatch(key)
  const isFailed = known?.status === 'offline' || known?.status === 'error'
  // A caller can keep `offline` or `error` with its message in sight during a retry; other
  // statuses still become `connecting`.
  if (!keepsKnownFailure || !isFailed) {
    // Drops the old message, which would otherwise stay beside the new status.
    const { message: _old, ...rest } = known ?? { projects: lastKnownProjects[key] ?? [], threads: [] }
    remoteServers.setState({ runtime: { ...runtime, [key]: { ...rest, status: 'connecting' } } })
  }
  resetCatalogSyncPasses(key)
  // An empty list still counts as known and is applied; only a host without any record is skipped.
  const projects = known?.projects ?? lastKnownProjects[key]
  if (projects) applyRemoteRows(key, projects)
}
