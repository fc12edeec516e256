/*
 * Combines two route tables and four special cases into one lookup from procedure name to owner
 * and handler. It is built once when the module loads, and both exported functions read it, so a
 * name counts as routable exactly when it has an entry.
 */
import type { RemoteOwnerKind } from '../../contracts/procedures/remoteRoute.ts'
import { REMOTE_ADAPTER_OWNERS, RemoteOwnerRouteTable } from '../../contracts/procedures/routes.ts'

export type RouteHandlerKind =
  /** Forwards the procedure call unchanged. */
  | 'passthrough'
  /** Sends a request that hosts offer especially for this procedure. */
  | 'adapter'
  | 'thread-clipboard-image'
  | 'thread-handoff-context'
  | 'shell-start'
  | 'shell-close'

export interface ProcedureRouteEntry {
  readonly owner: RemoteOwnerKind | 'terminal'
  readonly handler: RouteHandlerKind
}

/**
 * A later pair replaces an earlier one with the same name, so adapters win over passthrough, and
 * the special cases listed last win over both.
 */
const entries: ReadonlyMap<string, ProcedureRouteEntry> = new Map<string, ProcedureRouteEntry>([
  ...Object.entries(RemoteOwnerRouteTable).map(
    ([name, { owner }]) => [name, { owner, handler: 'passthrough' }] as const,
  ),
  ...Object.entries(REMOTE_ADAPTER_OWNERS).map(
    ([name, owner]) => [name, { owner, handler: 'adapter' }] as const,
  ),
  ['saveClipboardImage', { owner: 'thread', handler: 'thread-clipboard-image' }],
  ['saveHandoffContext', { owner: 'thread', handler: 'thread-handoff-context' }],
  ['startShell', { owner: 'projectLocation', handler: 'shell-start' }],
  ['closeThread', { owner: 'terminal', handler: 'shell-close' }],
])

export function procedureRouteEntry(name: string): ProcedureRouteEntry | undefined {
  return entries.get(name)
}

/** Whether a call may belong to another host. */
export function isRoutableProcedure(name: string): boolean {
  return entries.has(name)
}
