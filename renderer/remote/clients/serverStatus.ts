import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServerStatus } from '../servers/types.ts'

/** Changes what is shown of a host; its rows stay. Without a message, an earlier one goes. */
export function setRemoteServerStatus(key: string, status: RemoteServerStatus, message?: string): void {
  remoteServers.setState(({ runtime }) => {
    const entry = runtime[key]
    if (!entry || (entry.status === status && entry.message === message)) return {}
    const { message: _old, ...rest } = entry
    return { runtime: { ...runtime, [key]: { ...rest, status, ...(message !== undefined && { message }) } } }
  })
}

export function setRemoteServerFailure(key: string, status: 'offline' | 'error', message: string): void {
  setRemoteServerStatus(key, status, message)
}

/*
 * A host whose address itself is gone, or that speaks another version's language, stays shown as out of reach, whatever
 * still answers there, until it is connected anew.
 */

const unreachable = new PerHost<true>()

export const isLatchedUnreachable = (key: string): boolean => unreachable.get(key) === true
export const latchUnreachable = (key: string): void => unreachable.set(key, true)
/** When the host is being connected anew, at the latest when that worked. */
export const clearUnreachableLatch = (key: string): void => void unreachable.end(key)
