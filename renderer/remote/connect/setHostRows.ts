import { setKey, withFields } from '../../state/app/recordKeys.ts'
import { isLatchedUnreachable } from '../clients/serverStatus.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServerRuntime } from '../servers/types.ts'

/**
 * Stores the projects and threads of a host and marks it as online, since it has responded. A failure stays
 * visible if the host counts as unreachable (see `latchUnreachable`).
 */
export function setHostRows(
  key: string,
  rows: Partial<Pick<RemoteServerRuntime, 'projects' | 'threads'>>,
): void {
  remoteServers.setState(({ runtime, lastKnownProjects }) => {
    const host = runtime[key]
    if (!host) return {}
    const isGone = (host.status === 'offline' || host.status === 'error') && isLatchedUnreachable(key)
    const online = { status: 'online', message: undefined, isExpired: undefined } as const
    const next = withFields(host, isGone ? rows : { ...rows, ...online })
    return {
      runtime: setKey(runtime, key, next),
      ...(next.projects !== host.projects && {
        lastKnownProjects: setKey(lastKnownProjects, key, next.projects),
      }),
    }
  })
}
