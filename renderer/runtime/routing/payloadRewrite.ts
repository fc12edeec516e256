import { isRecord } from '../../contracts/helpers/isRecord.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { threadMentionLabel } from '../values/segments.ts'
import { localIdOfRemoteThread, parseRemoteEntityId, type RemoteEntityKind } from '../values/remoteIds.ts'
import type { RemoteRouteHost } from './routeHost.ts'

/*
 * A payload can name its host in several places: in locations with a `remoteServerId`, and in composite ids.
 * This module finds them and converts them to the host's own values. It checks the payload's members and the
 * records in its lists; anything deeper is content.
 */

export type Payload = Readonly<Record<string, unknown>>

/**
 * Returns the paired hosts that a payload names. Ignores the member `ownerMember`, by which the call's
 * destination was already determined.
 */
export function namedDesktops(payload: Payload, ownerMember?: string): Set<string> {
  const desktops = new Set<string>()
  const visit = (record: Payload, skipped?: string) => {
    for (const [key, value] of Object.entries(record)) {
      if (key === skipped || key === 'segments') continue
      const desktopId = isLocation(value) ? value.remoteServerId : ownerOfId(key, value)?.desktopId
      if (desktopId) desktops.add(desktopId)
      if (!Array.isArray(value)) continue
      for (const element of value) if (isRecord(element)) visit(element)
    }
  }
  visit(payload, ownerMember)
  return desktops
}

/**
 * In this window, ids and locations of other hosts' projects and threads include the host. Replaces them with
 * the ones that the host itself uses.
 */
export function toRemoteProcedurePayload(payload: Payload): Payload {
  return mapRecord(payload, (key, value) => {
    if (isLocation(value)) {
      const { remoteServerId: _, ...location } = value
      return location
    }
    return ownerOfId(key, value)?.remoteId ?? value
  })
}

/**
 * Replaces mentions of other hosts' threads with plain text, since an agent can look up threads of its own
 * host only.
 */
export function toHostThreadMentions<Segment>(
  segments: readonly Segment[],
  hostThreadId: (threadId: string) => string | undefined,
): (Segment | { kind: 'text'; content: string })[] {
  return segments.map((segment) => {
    if (!isRecord(segment) || segment.kind !== 'thread' || typeof segment.threadId !== 'string')
      return segment
    const threadId = hostThreadId(segment.threadId)
    if (threadId) return { ...segment, threadId }
    const title = typeof segment.title === 'string' ? segment.title : undefined
    return { kind: 'text', content: `@${threadMentionLabel({ threadId: segment.threadId, title })}` }
  })
}

export function withHostThreadMentions(
  payload: Payload,
  desktopId: string,
  routeHost: RemoteRouteHost | null,
): Payload {
  if (!Array.isArray(payload.segments)) return payload
  const hostThreadId = (threadId: string) => {
    const owner = routeHost?.resolveThreadOwner(threadId)
    return owner?.desktopId === desktopId ? owner.remoteId : localIdOfRemoteThread(desktopId, threadId)
  }
  return { ...payload, segments: toHostThreadMentions(payload.segments, hostThreadId) }
}

/** Whether a value is the location of a project. WSL distributions have the same `kind`, but no path. */
export function isLocation(value: unknown): value is ProjectLocation {
  if (!isRecord(value)) return false
  return value.kind === 'wsl' ? 'linuxPath' in value : /^(posix|windows)$/.test(String(value.kind))
}

function mapRecord(record: Payload, map: (key: string, value: unknown) => unknown): Payload {
  const entries = Object.entries(record).map(([key, value]) => {
    const isList = Array.isArray(value) && key !== 'segments'
    return [
      key,
      isList
        ? value.map((element) => (isRecord(element) ? mapRecord(element, map) : element))
        : map(key, value),
    ]
  })
  return Object.fromEntries(entries) as Payload
}

function ownerOfId(key: string, value: unknown) {
  const kind = idKind(key)
  return kind && typeof value === 'string' ? parseRemoteEntityId(value, kind) : undefined
}

function idKind(key: string): RemoteEntityKind | undefined {
  if (/(^t|T)hreadId$/.test(key)) return 'thread'
  if (/(^p|P)rojectId$/.test(key)) return 'project'
  return undefined
}
