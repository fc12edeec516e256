import type { Thread } from '../../contracts/records/threads/thread.ts'
import { interestedThreadIds } from '../../runtime/connections/threadInterestWire.ts'
import { useAppStore } from '../../state/app/store.ts'
import { remoteServers } from '../servers/state.ts'

/**
 * The ids in each host's list of threads. Cached, because every event needs them, but the list rarely
 * changes.
 */
const idsOfRows = new WeakMap<readonly Thread[], ReadonlySet<string>>()

/**
 * Returns the host's own ids of all threads whose events are relevant: those in its list, and others that are
 * watched, open or being created.
 */
export function followedThreadIds(connectionKey: string): ReadonlySet<string> {
  const { runtime, openThread } = remoteServers.getState()
  const listed = idsOf(runtime[connectionKey]?.threads ?? noThreads)
  const others = [...interestedThreadIds(connectionKey), ...threadsOnTheirWay(connectionKey)]
  if (openThread?.desktopId === connectionKey) others.push(openThread.threadId)
  return others.every((id) => listed.has(id)) ? listed : new Set([...listed, ...others])
}

const noThreads: readonly Thread[] = []

function idsOf(threads: readonly Thread[]): ReadonlySet<string> {
  const known = idsOfRows.get(threads)
  if (known) return known
  const ids = new Set(threads.map(({ id }) => id))
  idsOfRows.set(threads, ids)
  return ids
}

/** Returns the threads that this window is creating in a new worktree. The host may not list them yet. */
function threadsOnTheirWay(connectionKey: string): string[] {
  const { threads, provisioningWorktreeThreadIds: provisioning } = useAppStore.getState()
  if (Object.keys(provisioning).length === 0) return []
  return threads.flatMap(({ id, remoteServerId, remoteId }) =>
    provisioning[id] && remoteServerId === connectionKey && remoteId ? [remoteId] : [],
  )
}
