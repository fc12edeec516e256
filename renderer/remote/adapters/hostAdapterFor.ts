import { getProject, getThread } from '../../state/selectors/records.ts'
import type { HostConnectionAdapter, OwnedRecord } from '../../threads/hostConnectionAdapter.ts'
import { isManagedRootHost } from '../catalog/managedHost.ts'
import { managedHostAdapter } from './managedHostAdapter.ts'
import { pairedHostAdapter } from './pairedHostAdapter.ts'
import type { HostAdapter } from './types.ts'

/**
 * Returns the connection to the host that owns a thread or project, or undefined for one that only exists in
 * this window.
 */
export function hostAdapterFor(record: OwnedRecord | null | undefined): HostAdapter | undefined {
  if (!record) return undefined
  if (record.remoteServerId) {
    return record.remoteId ? pairedHostAdapter(record.remoteServerId, record.remoteId) : undefined
  }
  return isManagedRootHost() ? managedHostAdapter(record.id) : undefined
}

export function hostAdapterForThreadId(threadId: string): HostAdapter | undefined {
  return hostAdapterFor(getThread(threadId))
}

export function hostAdapterForProjectId(projectId: string): HostAdapter | undefined {
  return hostAdapterFor(getProject(projectId))
}

/**
 * Returns the current connection to a paired host. Without a connection key, returns the one to the desktop
 * window's own back end.
 */
export function hostAdapterForConnection(connectionKey: string | undefined): HostAdapter | undefined {
  if (connectionKey) return pairedHostAdapter(connectionKey, '')
  return isManagedRootHost() ? managedHostAdapter('') : undefined
}

export function isSameHostConnection(
  one: Pick<HostConnectionAdapter, 'sessionKey'> | undefined,
  other: Pick<HostConnectionAdapter, 'sessionKey'> | undefined,
): boolean {
  return one?.sessionKey === other?.sessionKey
}
