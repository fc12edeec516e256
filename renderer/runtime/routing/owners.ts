import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { hostUnreachableError } from '../client/errors.ts'
import { isRemoteEntityId, type RemoteEntityKind } from '../values/remoteIds.ts'
import type { ProcedureRouteEntry } from './entries.ts'
import {
  isLocation,
  namedDesktops,
  toRemoteProcedurePayload,
  withHostThreadMentions,
  type Payload,
} from './payloadRewrite.ts'
import type { RemoteRouteHost } from './routeHost.ts'
import { shellOwners } from './shellOwners.ts'

/** The host that a call belongs to, with the payload's ids and locations converted to that host's own. */
export interface RouteTarget {
  desktopId: string
  payload: Payload
  /** The project's id in this window, which replaces the host's own id in the result. */
  projectedProjectId?: string
  terminalId?: string
  terminalKind?: 'shell' | 'thread'
  /** Set if the call is for a shell that runs on this window's own back end. */
  managedLoopback?: boolean
}

/**
 * Returns the host to which a call belongs, or undefined for this window's own host. Throws if that host
 * isn't known, and if the call names two hosts, because it must not run on either.
 */
export function resolveRouteTarget(
  owner: ProcedureRouteEntry['owner'],
  payload: unknown,
  host: RemoteRouteHost | null,
): RouteTarget | undefined {
  if (owner === 'desktop') {
    const desktopId = host?.resolveDesktopOwner()
    return desktopId ? { desktopId, payload: isRecord(payload) ? payload : {} } : undefined
  }
  if (!isRecord(payload)) return undefined
  switch (owner) {
    case 'none':
      return undefined
    case 'thread':
      return entityTarget('thread', payload, host)
    case 'project':
      return entityTarget('project', payload, host)
    case 'terminal':
      return terminalTarget(payload, host)
    case 'skillLocations':
      return skillTarget(payload, host)
    case 'projectLocation':
    case 'optionalProjectLocation':
      return locationTarget('projectLocation', payload, host)
    case 'worktreeLocation':
    case 'parentLocation':
    case 'location':
    case 'runtime':
      return locationTarget(owner, payload, host)
  }
}

function entityTarget(
  kind: RemoteEntityKind,
  payload: Payload,
  host: RemoteRouteHost | null,
): RouteTarget | undefined {
  const member = kind === 'thread' ? 'threadId' : 'projectId'
  const id = payload[member]
  if (typeof id !== 'string') return undefined
  const owner = kind === 'thread' ? host?.resolveThreadOwner(id) : host?.resolveProjectOwner(id)
  if (!owner) return requireLocal(payload)
  const { desktopId, remoteId } = owner
  return {
    desktopId,
    payload: { ...payloadFor(desktopId, payload, member, host), [member]: remoteId },
    ...(kind === 'project' && { projectedProjectId: id }),
  }
}

function locationTarget(
  member: string,
  payload: Payload,
  host: RemoteRouteHost | null,
): RouteTarget | undefined {
  const location = payload[member]
  const desktopId = isLocation(location) ? location.remoteServerId : undefined
  if (!desktopId) return requireLocal(payload)
  const rewritten = payloadFor(desktopId, payload, member, host)
  const { projectId } = payload
  const project = typeof projectId === 'string' ? host?.resolveProjectOwner(projectId) : undefined
  if (project?.desktopId !== desktopId) return { desktopId, payload: rewritten }
  return {
    desktopId,
    payload: { ...rewritten, projectId: project.remoteId },
    projectedProjectId: projectId as string,
  }
}

function terminalTarget(payload: Payload, host: RemoteRouteHost | null): RouteTarget | undefined {
  const id = [payload.shellId, payload.threadId].find((value) => typeof value === 'string')
  if (id === undefined) return undefined
  const shellOwner = shellOwners.owner(id)
  if (shellOwner) {
    return {
      desktopId: shellOwner.desktopId,
      payload: toRemoteProcedurePayload(payload),
      terminalId: id,
      terminalKind: 'shell',
      ...(shellOwner.kind === 'managed-loopback' && { managedLoopback: true }),
    }
  }
  const owner = host?.resolveThreadOwner(id)
  if (!owner) {
    if (isRemoteEntityId(id, 'thread')) throw hostUnreachableError()
    return undefined
  }
  const rewritten = toRemoteProcedurePayload(payload)
  return {
    desktopId: owner.desktopId,
    payload: 'threadId' in payload ? { ...rewritten, threadId: owner.remoteId } : rewritten,
    terminalId: owner.remoteId,
    terminalKind: 'thread',
  }
}

/**
 * Returns the host on which to copy skills, according to the locations in the payload. Throws if they name
 * several hosts, since skills can't be copied from one to another. Global skills have no location and are
 * assumed to be on the same host. If there is no location at all, the skills are on the machine that this
 * window treats as local.
 */
function skillTarget(payload: Payload, host: RemoteRouteHost | null): RouteTarget | undefined {
  const skills = Array.isArray(payload.skills) ? payload.skills.filter(isRecord) : []
  const locations = skills.flatMap((skill) => Object.values(skill).filter(isLocation))
  const owners = new Set(locations.map((location) => location.remoteServerId))
  if (owners.size > 1) throw hostUnreachableError()
  const desktopId = owners.size === 1 ? [...owners][0] : host?.resolveDesktopOwner()
  return desktopId ? { desktopId, payload: payloadFor(desktopId, payload, undefined, host) } : undefined
}

function payloadFor(
  desktopId: string,
  payload: Payload,
  ownerMember: string | undefined,
  host: RemoteRouteHost | null,
): Payload {
  for (const named of namedDesktops(payload, ownerMember)) {
    if (named !== desktopId) throw hostUnreachableError()
  }
  return withHostThreadMentions(toRemoteProcedurePayload(payload), desktopId, host)
}

/**
 * Throws if the payload names a paired host, because this call is about to run on the window's own host
 * instead.
 */
function requireLocal(payload: Payload): undefined {
  if (namedDesktops(payload).size > 0) throw hostUnreachableError()
}
