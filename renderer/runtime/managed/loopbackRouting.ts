import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { procedurePayloadFromArgs } from '../../contracts/procedures/catalogue.ts'
import { isRemoteRoutedProcedure } from '../../contracts/procedures/routes.ts'
import { hostUnreachableError } from '../client/errors.ts'
import type { RemoteHostClient } from '../client/remoteHostClient.ts'
import { isRoutableProcedure } from '../routing/entries.ts'
import { isLocation } from '../routing/payloadRewrite.ts'
import { routeProcedureCall } from '../routing/route.ts'
import { getManagedLoopbackRoute, getRouteHost, type RemoteRouteHost } from '../routing/routeHost.ts'
import { managedLoopbackDesktopId } from './loopbackHost.ts'

/**
 * Creates a router that sends all calls to the window's own back end, except for those that belong to a
 * paired host.
 */
export function createLoopbackRouteHost(client: RemoteHostClient): RemoteRouteHost {
  const own = (remoteId: string) => ({ desktopId: managedLoopbackDesktopId, remoteId })
  // Look up the router of the paired hosts on each call, since it may be set after this connection opens.
  return {
    resolveThreadOwner: (id) => getRouteHost()?.resolveThreadOwner(id) ?? own(id),
    resolveProjectOwner: (id) => getRouteHost()?.resolveProjectOwner(id) ?? own(id),
    resolveDesktopOwner: () => managedLoopbackDesktopId,
    withClient: (desktopId, operation) =>
      desktopId === managedLoopbackDesktopId
        ? operation(client)
        : (getRouteHost()?.withClient(desktopId, operation) ?? Promise.reject(hostUnreachableError())),
  }
}

export function isLoopbackDataPlaneCall(procedure: string): boolean {
  return isRoutableProcedure(procedure) && getManagedLoopbackRoute()?.isCurrent() === true
}

/**
 * Sends a call over HTTP, to the window's own back end or to the paired host that it belongs to. Returns
 * undefined if it can't be sent that way.
 */
export function routeLoopbackDataPlaneCall(
  procedure: string,
  args: readonly unknown[],
): Promise<unknown> | undefined {
  const route = getManagedLoopbackRoute()
  if (!route?.isCurrent()) return undefined
  const payload = procedurePayloadFromArgs(procedure, args)
  const decision = routeProcedureCall(procedure, withLoopbackLocations(payload), route.host)
  if (decision.kind === 'remote') return decision.result
  if (!isRemoteRoutedProcedure(procedure)) return undefined
  return route.host.withClient(route.desktopId, (client) =>
    client.callRemoteProcedure<string>(procedure, payload),
  )
}

/**
 * Adds the back end's id to all locations that name no host, because these are on this machine. The router
 * only sends a call to the back end if a location names it.
 */
function withLoopbackLocations(payload: unknown): unknown {
  if (!isRecord(payload)) return payload
  const claim = (value: unknown) =>
    isLocation(value) && !value.remoteServerId
      ? { ...value, remoteServerId: managedLoopbackDesktopId }
      : value
  return Object.fromEntries(Object.entries(payload).map(([name, value]) => [name, claim(value)]))
}
