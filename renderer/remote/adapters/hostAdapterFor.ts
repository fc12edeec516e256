import { getProject, getThread } from '../../state/selectors/records.ts'
import type { HostConnectionAdapter, OwnedRecord } from '../../threads/hostConnectionAdapter.ts'
import { isManagedRootHost } from '../catalog/managedHost.ts'
import { managedHostAdapter } from './managedHostAdapter.ts'
import { pairedHostAdapter } from './pairedHostAdapter.ts'
import type { HostAdapter } from './types.ts'

/** The host that owns a thread or project. None for a row that this window keeps by itself. */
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

/** A paired host by its connection key, or without one the back end of a desktop window. */
export function hostAdapterForConnection(connectionKey: string | undefined): HostAdapter | undefined {
  if (connectionKey) return pairedHostAdapter(connectionKey, '')
  return isManagedRootHost() ? managedHostAdapter('') : undefined
}

/** Whether both lead to the same host over the same connection. */
export function isSameHostConnection(
  one: Pick<HostConnectionAdapter, 'sessionKey'> | undefined,
  other: Pick<HostConnectionAdapter, 'sessionKey'> | undefined,
): boolean {
  return one?.sessionKey === other?.sessionKey
}
