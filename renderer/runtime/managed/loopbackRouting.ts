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

/** Claims for the window's own back end whatever no paired host claims. */
export function createLoopbackRouteHost(client: RemoteHostClient): RemoteRouteHost {
  const own = (remoteId: string) => ({ desktopId: managedLoopbackDesktopId, remoteId })
  // The router of paired hosts is looked up with each call: the connection may be there before it is.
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

/** Nothing when the call can't go over the loopback. */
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

/** A location without a host lies on this machine, and the router follows only those that name one. */
function withLoopbackLocations(payload: unknown): unknown {
  if (!isRecord(payload)) return payload
  const claim = (value: unknown) =>
    isLocation(value) && !value.remoteServerId
      ? { ...value, remoteServerId: managedLoopbackDesktopId }
      : value
  return Object.fromEntries(Object.entries(payload).map(([name, value]) => [name, claim(value)]))
}
