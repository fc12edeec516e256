import { ProcedureCatalogue } from './catalogue.ts'
import type { ProcedureDescriptor } from './define.ts'
import { hostFunctions } from './groups/hostFunctions.ts'
import type { RemoteAdapterOwner, RemoteRouteEntry } from './remoteRoute.ts'

/*
 * The procedures with `remote` or `adapter` in their definition, which may run on another desktop. So may the
 * few that `runtime/routing/entries.ts` adds. All others always run on the local host.
 */

type Callable = typeof ProcedureCatalogue & typeof hostFunctions
type NamesWith<Mark> = {
  [Name in keyof Callable]: Callable[Name] extends Mark ? Name : never
}[keyof Callable]

export type RoutedProcedureName = NamesWith<{ remote: RemoteRouteEntry }>
export type AdapterProcedureName = NamesWith<{ adapter: RemoteAdapterOwner }>

const remote: Record<string, RemoteRouteEntry> = {}
const adapters: Record<string, RemoteAdapterOwner> = {}
for (const table of [ProcedureCatalogue, hostFunctions]) {
  for (const [name, row] of Object.entries<ProcedureDescriptor>(table)) {
    if (row.remote) remote[name] = row.remote
    if (row.adapter) adapters[name] = row.adapter
  }
}

export const RemoteOwnerRouteTable = remote as Readonly<Record<RoutedProcedureName, RemoteRouteEntry>>

export const REMOTE_ADAPTER_OWNERS = adapters as Readonly<Record<AdapterProcedureName, RemoteAdapterOwner>>

export function isRemoteRoutedProcedure(name: string): name is RoutedProcedureName {
  return Object.hasOwn(RemoteOwnerRouteTable, name)
}

export function hasRemoteProcedureAdapter(name: string): name is AdapterProcedureName {
  return Object.hasOwn(REMOTE_ADAPTER_OWNERS, name)
}

const familyOf = (name: string) =>
  isRemoteRoutedProcedure(name) ? RemoteOwnerRouteTable[name].family : undefined

export const isFollowUpQueueProcedure = (name: string): boolean => familyOf(name) === 'follow-up-queue'

export const isAgentMaintenanceProcedure = (name: string): boolean => familyOf(name) === 'agent-maintenance'
