import { t } from '../../frame/text/t.ts'
import { noteRemoteCatalogChange } from '../../runtime/catalogSync/catalogSync.ts'
import { getClientRuntime } from '../../runtime/clientRuntime.ts'
import { EventSequenceTracker } from '../../runtime/connections/eventSequenceTracker.ts'
import { hasHostBridge } from '../../runtime/hostObjects.ts'

/*
 * A desktop window has a back end of its own on this machine, which owns the projects and threads without a
 * `remoteServerId`. It is reached over HTTP like a paired host.
 */

/** Stands for its rows where those of a paired host have a connection key. */
export const MANAGED_ROOT_CATALOG_KEY = 'managed-root'

/** Reads its rows again soon. */
export function refreshManagedRootCatalogSoon(): void {
  noteRemoteCatalogChange(MANAGED_ROOT_CATALOG_KEY, 'remote-threads-changed')
}

/** Which events of the back end this window has applied. */
export const managedRootHostSession = new EventSequenceTracker()

/**
 * Which events have changed rows. Apart from `managedRootHostSession`, which says how far histories are: there an event
 * counts once it is applied, and every word of an agent would make its thread's row look newer than the host's list.
 */
export const managedRowSequences = new EventSequenceTracker()

/** Whether this is such a window. */
export function isManagedRootHost(): boolean {
  try {
    return hasHostBridge() && getClientRuntime().transport === 'desktop-backend-host'
  } catch {
    return false
  }
}

export interface ManagedRootOwner {
  kind: 'managed-root'
  /** The row's id, of a project as well. */
  threadId: string
}

/** For rows that this window's own back end keeps. */
export function managedRootOwnerOf(row: {
  id: string
  remoteServerId?: string
}): ManagedRootOwner | undefined {
  return !row.remoteServerId && isManagedRootHost() ? { kind: 'managed-root', threadId: row.id } : undefined
}

export function managedHostUnavailableError(): Error {
  return new Error(t("The host on this computer isn't available."))
}
