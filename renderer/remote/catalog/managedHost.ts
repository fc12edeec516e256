import { t } from '../../frame/text/t.ts'
import { noteRemoteCatalogChange } from '../../runtime/catalogSync/catalogSync.ts'
import { getClientRuntime } from '../../runtime/clientRuntime.ts'
import { EventSequenceTracker } from '../../runtime/connections/eventSequenceTracker.ts'
import { hasHostBridge } from '../../runtime/hostObjects.ts'

/*
 * A desktop window has its own back end on this machine, which owns all projects and threads without a
 * `remoteServerId`. The window reaches it over HTTP, like a paired host.
 */

/**
 * Identifies this window's own back end in places where paired hosts are identified by their connection key.
 */
export const MANAGED_ROOT_CATALOG_KEY = 'managed-root'

/** Schedules reading the back end's threads again. */
export function refreshManagedRootCatalogSoon(): void {
  noteRemoteCatalogChange(MANAGED_ROOT_CATALOG_KEY, 'remote-threads-changed')
}

/** Records which events of the back end this window has applied. */
export const managedRootHostSession = new EventSequenceTracker()

/**
 * Records which events have changed entries in the lists of projects and threads. Events that only continue a
 * conversation don't count here, unlike in `managedRootHostSession`. Otherwise, each word of an agent would
 * make its thread look newer than in the host's list.
 */
export const managedRowSequences = new EventSequenceTracker()

/** Whether this is a desktop window with its own back end. */
export function isManagedRootHost(): boolean {
  try {
    return hasHostBridge() && getClientRuntime().transport === 'desktop-backend-host'
  } catch {
    return false
  }
}

export interface ManagedRootOwner {
  kind: 'managed-root'
  /** The id of the thread or project. */
  threadId: string
}

/** Returns the owner of a thread or project if that is this window's own back end. */
export function managedRootOwnerOf(row: {
  id: string
  remoteServerId?: string
}): ManagedRootOwner | undefined {
  return !row.remoteServerId && isManagedRootHost() ? { kind: 'managed-root', threadId: row.id } : undefined
}

export function managedHostUnavailableError(): Error {
  return new Error(t("The host on this computer isn't available."))
}
