import type { Thread } from '../../contracts/records/threads/thread.ts'
import { interestedThreadIds } from '../../runtime/connections/threadInterestWire.ts'
import { useAppStore } from '../../state/app/store.ts'
import { remoteServers } from '../servers/state.ts'

/** By the list of a host's rows, which changes seldom compared with how often events ask. */
const idsOfRows = new WeakMap<readonly Thread[], ReadonlySet<string>>()

/** The host's own ids of the threads whose events matter here: its rows, and threads that are not among them yet. */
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

/** Created here; their host lists them once their worktree is there. */
function threadsOnTheirWay(connectionKey: string): string[] {
  const { threads, provisioningWorktreeThreadIds: provisioning } = useAppStore.getState()
  if (Object.keys(provisioning).length === 0) return []
  return threads.flatMap(({ id, remoteServerId, remoteId }) =>
    provisioning[id] && remoteServerId === connectionKey && remoteId ? [remoteId] : [],
  )
}
