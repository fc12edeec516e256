/*
 * Sends procedure calls to the host that owns the thread, project, folder or shell they concern,
 * or tells the caller to run them here. The route entry names the kind of owner and a handler;
 * `resolveRouteTarget` turns the payload into a target with the host's own ids. `runOnOwner` then
 * picks the connection, runs the handler with that host's client and converts the ids in the
 * answer back. Starting and closing shells also updates the shared `shellOwners`, on which the
 * routing of later shell calls depends.
 */
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import type { CallableName, ProcedurePayload } from '../../contracts/procedures/catalogue.ts'
import type { AdapterProcedureName } from '../../contracts/procedures/routes.ts'
import type { FollowUpQueue, HostRuntimeItem } from '../../contracts/records/threads/runtimeEvent.ts'
import { hostUnreachableError } from '../client/errors.ts'
import type { RemoteHostClient } from '../client/remoteHostClient.ts'
import {
  readBoundedHistoryItemsPage,
  type HistoryPageRequest,
} from '../history/readViewedThreadHistoryPage.ts'
import { projectRemoteFollowUpQueue, projectRemoteRuntimeItems } from '../values/remoteIds.ts'
import { adaptRemoteProcedure } from './adapters.ts'
import { procedureRouteEntry, type RouteHandlerKind } from './entries.ts'
import { resolveRouteTarget, type RouteTarget } from './owners.ts'
import { getManagedLoopbackRoute, getRouteHost, type RemoteRouteHost } from './routeHost.ts'
import { shellOwnerFor, shellOwners } from './shellOwners.ts'

/**
 * With `remote`, the call has already started or failed, so the caller must not run it again. With
 * `local`, nothing has run yet.
 */
export type RouteDecision = { kind: 'local' } | { kind: 'remote'; result: Promise<unknown> }

/**
 * Decides where a call runs, and starts it there if that is another host. Errors reject the result; this
 * function never throws.
 */
export function routeProcedureCall(
  procedure: string,
  payload: unknown,
  routeHost: RemoteRouteHost | null = getRouteHost(),
): RouteDecision {
  const entry = procedureRouteEntry(procedure)
  if (!entry) return { kind: 'local' }
  let target: RouteTarget | undefined
  try {
    target = resolveRouteTarget(entry.owner, payload, routeHost)
  } catch (error) {
    // Reported as remote, because `local` would make the caller run a call here that belongs
    // elsewhere or names two hosts.
    return { kind: 'remote', result: Promise.reject(error as Error) }
  }
  if (!target) return { kind: 'local' }
  return { kind: 'remote', result: runOnOwner(procedure, entry.handler, target, routeHost) }
}

async function runOnOwner(
  procedure: string,
  handler: RouteHandlerKind,
  target: RouteTarget,
  routeHost: RemoteRouteHost | null,
): Promise<unknown> {
  const { desktopId } = target
  // Read for each call, since the loopback route can be replaced or stop being current between two
  // calls.
  const loopback = getManagedLoopbackRoute()
  const isOverLoopback =
    loopback !== null && loopback.isCurrent() && (target.managedLoopback || loopback.desktopId === desktopId)
  // A shell on the window's own back end isn't reachable through `routeHost`, so it fails once the
  // loopback route is gone.
  if (target.managedLoopback && !isOverLoopback) throw hostUnreachableError()
  const host = isOverLoopback ? loopback.host : routeHost
  if (!host) throw hostUnreachableError()
  const call = () =>
    host.withClient(desktopId, (client) => runHandler(handler, client, procedure, target, isOverLoopback))
  // `throughCache` may return a cached answer, so it has to wrap the call of `withClient`. The other way
  // round, `withClient` would take that answer as a sign that the host is back online.
  const result = await (handler === 'passthrough' && host.throughCache
    ? host.throughCache(desktopId, procedure, target.payload, call)
    : call())
  // The window's own back end uses the same ids as the window, so its result needs no conversion.
  return isOverLoopback ? result : toLocalResult(procedure, result, target)
}

async function runHandler(
  handler: RouteHandlerKind,
  client: RemoteHostClient,
  procedure: string,
  target: RouteTarget,
  isOverLoopback: boolean,
): Promise<unknown> {
  const { desktopId, payload } = target
  switch (handler) {
    case 'passthrough':
      return client.callRemoteProcedure(procedure, payload)
    case 'adapter': {
      // Tries the bounded read first. If that gives no page, the adapter loads it in the ordinary
      // way.
      if (procedure === 'dbGetThreadRuntimeItemsPage') {
        const connectionKey = isOverLoopback ? undefined : desktopId
        const page = await readBoundedHistoryItemsPage(
          client,
          connectionKey,
          payload as unknown as HistoryPageRequest,
        )
        if (page) return page
      }
      return adaptRemoteProcedure(client, procedure as AdapterProcedureName, payload)
    }
    case 'thread-clipboard-image': {
      const { threadId, extension, data } = payloadOf<'saveClipboardImage'>(target)
      // The random part keeps two images pasted into the same thread from getting the same file
      // name.
      return client.uploadAttachment({
        threadId,
        fileName: `clipboard-${crypto.randomUUID()}.${extension}`,
        data,
      })
    }
    case 'thread-handoff-context': {
      const { threadId, content } = payloadOf<'saveHandoffContext'>(target)
      return client.uploadAttachment({
        threadId,
        fileName: `handoff-context-${crypto.randomUUID()}.md`,
        data: new TextEncoder().encode(content),
      })
    }
    case 'shell-start': {
      const request = payloadOf<'startShell'>(target)
      // `releaseOwnedBy` compares owners by identity, so the owner has to come from
      // `shellOwnerFor`; a new object with equal members wouldn't be found.
      const owner = shellOwnerFor(isOverLoopback ? 'managed-loopback' : 'paired', desktopId)
      return shellOwners.start(request.shellId, owner, () => client.startShell(request))
    }
    case 'shell-close': {
      const { terminalId, terminalKind } = target
      if (!terminalId) return undefined
      // `closeThread` also closes shells. The target's kind decides, since a shell's id may arrive
      // as `threadId`.
      if (terminalKind === 'thread') return client.closeThread(payloadOf<'closeThread'>(target))
      const closed = await shellOwners.close(terminalId, () => client.closeShell({ threadId: terminalId }))
      // Not routed if the record disappeared after the target was determined, for example through
      // an earlier close that has finished meanwhile. There is nothing left to close then.
      return closed.routed ? closed.result : undefined
    }
  }
}

/**
 * Safe to cast: the procedure catalogue validated the payload before routing, and rewriting changed only ids.
 */
function payloadOf<Name extends CallableName>(target: RouteTarget): ProcedurePayload<Name> {
  // The cast goes through `unknown` because the compiler can't relate a general record to the
  // payload of one procedure.
  return target.payload as unknown as ProcedurePayload<Name>
}

/** Converts the ids in a host's answer to those of this window. */
function toLocalResult(procedure: string, result: unknown, target: RouteTarget): unknown {
  const { desktopId, projectedProjectId } = target
  // Comes before the check for a record, because the queue can be null and is passed on even then.
  if (procedure === 'getThreadFollowUpQueue') {
    return projectRemoteFollowUpQueue(desktopId, result as FollowUpQueue | null)
  }
  if (!isRecord(result)) return result
  if (procedure === 'dbSetProjectNotes' && projectedProjectId) {
    if (!isRecord(result.notes)) return result
    return { ...result, notes: { ...result.notes, projectId: projectedProjectId } }
  }
  if (procedure === 'dbGetThreadRuntimeItemsPage' && Array.isArray(result.items)) {
    return { ...result, items: projectRemoteRuntimeItems(desktopId, result.items as HostRuntimeItem[]) }
  }
  // Without a projected id, the payload's project wasn't converted for this host, so a `projectId`
  // in the result stays as it is. Otherwise `p1` becomes the id that the caller passed in.
  return projectedProjectId && typeof result.projectId === 'string'
    ? { ...result, projectId: projectedProjectId }
    : result
}
