import { t } from '../../frame/text/t.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { getClientRuntime } from '../../runtime/clientRuntime.ts'
import { EventSequenceTracker } from '../../runtime/connections/eventSequenceTracker.ts'
import { hasHostBridge } from '../../runtime/hostObjects.ts'

/*
 * A desktop window has a back end of its own on this machine, which owns the projects and threads without a
 * `remoteServerId`. It is reached over HTTP like a paired host.
 */

/** Stands for its rows where those of a paired host have a connection key. */
export const MANAGED_ROOT_CATALOG_KEY = 'managed-root'

/** One connection to the back end. A new one has a new number. */
export interface ManagedHostSession {
  readonly seq: number
  readonly endpoint: string
  readonly client: RemoteHostClient
  /** Names the histories that it serves. */
  readonly authority: string
}

export interface ManagedHost {
  session: () => ManagedHostSession | null
  subscribe: (listener: (session: ManagedHostSession | null) => void) => () => void
  /** What the back end told of itself over a session; nothing while it didn't yet. */
  description: () =>
    | { client: RemoteHostClient; hostDesktopId: string; bulkThreadRemoval?: boolean }
    | undefined
  /** Reads its rows again soon. */
  refreshCatalogSoon: () => void
}

const noManagedHost: ManagedHost = {
  session: () => null,
  subscribe: () => () => undefined,
  description: () => undefined,
  refreshCatalogSoon: () => undefined,
}

let managedHost = noManagedHost

/** For the start of a desktop window; nothing takes it away again. */
export function setManagedHost(host: ManagedHost | undefined): void {
  managedHost = host ?? noManagedHost
}
export const getManagedHost = (): ManagedHost => managedHost

/** Which events of the back end this window has applied. */
export const managedRootHostSession = new EventSequenceTracker()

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
