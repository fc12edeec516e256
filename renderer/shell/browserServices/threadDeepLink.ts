import { remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { openRemoteThread } from '../../threads/history/remote/openRemoteThread.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { navigateToThread } from '../../threads/actions/navigation/navigateToThread.ts'

export type ThreadDeepLink = {
  threadId: string
  /** The link's path without the thread. The address bar shows it once the thread is open. */
  homePath: string
}

const MAX_ID_LENGTH = 512

/** Reads the thread from a page's path, as in the links of notifications. */
export function parseThreadDeepLink(path: string): ThreadDeepLink | undefined {
  const [, prefix, segment] = /^(.*)\/thread\/([^/?#]+)\/?$/.exec(path) ?? []
  if (prefix === undefined || !segment) return undefined
  try {
    const threadId = decodeURIComponent(segment)
    return threadId.length > MAX_ID_LENGTH ? undefined : { threadId, homePath: `${prefix}/` }
  } catch {
    return undefined
  }
}

/**
 * Returns `unknown` if an offline host may have the thread, and `absent` if all hosts say that they don't
 * have it.
 */
export async function openDeepLinkedThread(threadId: string): Promise<'open' | 'absent' | 'unknown'> {
  const options = { focusComposer: false, switchWorkspace: true }
  const { servers, runtime } = remoteServers.getState()
  const isOnline = (key: string) => runtime[key]?.status === 'online'
  const known = useAppStore
    .getState()
    .threads.filter(({ id, remoteId }) => id === threadId || remoteId === threadId)
  const listed = known.find(({ remoteServerId }) => !remoteServerId || isOnline(remoteServerId)) ?? known[0]
  if (listed) {
    navigateToThread(listed.id, options)
    return 'open'
  }
  let hostsWithout = 0
  const onAbsent = () => void (hostsWithout += 1)
  for (const key of servers.map(remoteServerConnectionKey).filter(isOnline)) {
    if (!(await openRemoteThread(key, threadId, { focus: false, quiet: true, onAbsent }))) continue
    navigateToThread(remoteThreadId(key, threadId), options)
    return 'open'
  }
  return hostsWithout === servers.length ? 'absent' : 'unknown'
}
