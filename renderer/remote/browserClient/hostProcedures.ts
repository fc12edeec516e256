import { procedurePayloadFromArgs } from '../../contracts/procedures/catalogue.ts'
import {
  hasRemoteProcedureAdapter,
  REMOTE_ADAPTER_OWNERS,
  RemoteOwnerRouteTable,
} from '../../contracts/procedures/routes.ts'
import type { HostBridge } from '../../runtime/bridge.ts'
import { adaptRemoteProcedure } from '../../runtime/routing/adapters.ts'
import { boundHost, whenHostBound } from './boundHost.ts'

/**
 * Returns all procedures that hosts serve to clients, to be called on the page's host. Calls about a thread
 * or project have already been routed to its own host, so only the other calls get here.
 */
export function hostProcedures(): HostBridge {
  const names = [...Object.keys(RemoteOwnerRouteTable), ...Object.keys(REMOTE_ADAPTER_OWNERS)]
  return Object.fromEntries(names.map((name) => [name, (...args: unknown[]) => callBoundHost(name, args)]))
}

async function callBoundHost(name: string, args: unknown[]): Promise<unknown> {
  const payload = procedurePayloadFromArgs(name, args)
  const client = await whenHostBound()
  if (hasRemoteProcedureAdapter(name)) {
    return adaptRemoteProcedure(client, name, payload as Record<string, unknown>)
  }
  if (!/^(?:forge|gh)/.test(name)) return client.callRemoteProcedure(name, payload)
  const { callForgeProcedureCached } = await import('./reviewCache.ts')
  return callForgeProcedureCached(client, name, payload, boundHost()?.connectionKey)
}
