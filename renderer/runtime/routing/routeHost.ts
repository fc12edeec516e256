import type { RemoteHostClient } from '../client/remoteHostClient.ts'
import { ports } from '../ports.ts'
import type { RemoteOwnerRef } from '../values/remoteIds.ts'

/** Knows which paired host owns what, and how to reach it. */
export interface RemoteRouteHost {
  /** Nothing for a thread of this window's own host. */
  resolveThreadOwner(threadId: string): RemoteOwnerRef | undefined
  resolveProjectOwner(projectId: string): RemoteOwnerRef | undefined
  /** The desktop that stands in for this machine, in a window without a back end of its own. */
  resolveDesktopOwner(): string | undefined
  withClient<Result>(
    desktopId: string,
    operation: (client: RemoteHostClient) => Promise<Result>,
  ): Promise<Result>
  /** Wraps the call of a plain procedure, for answers that are kept for while their host is away. */
  throughCache?(
    desktopId: string,
    procedure: string,
    payload: unknown,
    call: () => Promise<unknown>,
  ): Promise<unknown>
}

/** The window's own back end, while it is reached over HTTP like a paired host. */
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
