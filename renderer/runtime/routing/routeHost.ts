import type { RemoteHostClient } from '../client/remoteHostClient.ts'
import { ports } from '../ports.ts'
import type { RemoteOwnerRef } from '../values/remoteIds.ts'

/** Finds the paired host that owns a thread or project, and provides its client. */
export interface RemoteRouteHost {
  /** Returns the paired host that owns a thread, or undefined for a thread of this window's own host. */
  resolveThreadOwner(threadId: string): RemoteOwnerRef | undefined
  resolveProjectOwner(projectId: string): RemoteOwnerRef | undefined
  /**
   * Returns the connection key of the host that handles calls without a thread or project. Undefined if such
   * calls aren't sent to another host.
   */
  resolveDesktopOwner(): string | undefined
  withClient<Result>(
    desktopId: string,
    operation: (client: RemoteHostClient) => Promise<Result>,
  ): Promise<Result>
  /**
   * Wraps a call that is forwarded to the host unchanged, so that a cached answer can be used while the host
   * is offline.
   */
  throughCache?(
    desktopId: string,
    procedure: string,
    payload: unknown,
    call: () => Promise<unknown>,
  ): Promise<unknown>
}

/** The route to the window's own back end, while the window reaches it over HTTP like a paired host. */
export interface ManagedLoopbackRoute {
  readonly desktopId: string
  readonly host: RemoteRouteHost
  isCurrent(): boolean
}

let managedLoopback: ManagedLoopbackRoute | null = null

export function getRouteHost(): RemoteRouteHost | null {
  return ports.routeHost
}

export function registerManagedLoopbackRoute(route: ManagedLoopbackRoute | null): void {
  managedLoopback = route
}

export function getManagedLoopbackRoute(): ManagedLoopbackRoute | null {
  return managedLoopback
}
