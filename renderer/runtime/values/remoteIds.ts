import { isRecord, type Fields } from '../../contracts/helpers/isRecord.ts'
import type {
  FollowUp,
  FollowUpQueue,
  HostRuntimeItem,
} from '../../contracts/records/threads/runtimeEvent.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import { toOwnTime } from '../connections/hostClocks.ts'
import { segmentPromptText } from './segments.ts'

/*
 * Projects and threads of paired hosts are kept in the same stores as local ones, so their ids include the
 * host. All data from a paired host is converted here before it reaches a store.
 */

export type RemoteEntityKind = 'thread' | 'project'

/** The host that owns a thread or project, and its id there. `desktopId` is the connection key. */
export interface RemoteOwnerRef {
  desktopId: string
  remoteId: string
}

const PREFIX = 'remote:'

export function remoteThreadId(desktopId: string, threadId: string): string {
  return `${PREFIX}${desktopId}:thread:${threadId}`
}

export function remoteProjectId(desktopId: string, projectId: string): string {
  return `${PREFIX}${desktopId}:project:${projectId}`
}

export function parseRemoteEntityId(id: string, kind: RemoteEntityKind): RemoteOwnerRef | undefined {
  if (!id.startsWith(PREFIX)) return undefined
  const marker = `:${kind}:`
  const at = id.indexOf(marker, PREFIX.length)
  const remoteId = id.slice(at + marker.length)
  return at > PREFIX.length && remoteId ? { desktopId: id.slice(PREFIX.length, at), remoteId } : undefined
}

export function isRemoteEntityId(id: string, kind: RemoteEntityKind): boolean {
  return parseRemoteEntityId(id, kind) !== undefined
}

/** Returns the host's own id of a thread, or undefined if the local id belongs to another host. */
export function localIdOfRemoteThread(desktopId: string, localId: string): string | undefined {
  const prefix = remoteThreadId(desktopId, '')
  return localId.startsWith(prefix) ? localId.slice(prefix.length) || undefined : undefined
}

export function remoteOwnerOf(
  record: { remoteServerId?: string; remoteId?: string } | null | undefined,
): RemoteOwnerRef | undefined {
  return record?.remoteServerId && record.remoteId
    ? { desktopId: record.remoteServerId, remoteId: record.remoteId }
    : undefined
}

export function projectRemoteProject(desktopId: string, project: Project): Project {
  return {
    ...project,
    id: remoteProjectId(desktopId, project.id),
    remoteServerId: desktopId,
    remoteId: project.id,
    location: { ...project.location, remoteServerId: desktopId },
  }
}

export function projectRemoteThread(desktopId: string, thread: Thread): Thread {
  const { parentThreadId, forkedFrom, activeTurnStartedAt } = thread
  const turnStartedAt = toOwnTime(desktopId, Date.parse(activeTurnStartedAt ?? ''))
  return {
    ...thread,
    id: remoteThreadId(desktopId, thread.id),
    remoteServerId: desktopId,
    remoteId: thread.id,
    projectId: remoteProjectId(desktopId, thread.projectId),
    // Convert the start of the turn to this machine's clock, by which views calculate how long the turn has
    // been running. If this window records the start itself, it uses the same clock.
    ...(turnStartedAt && { activeTurnStartedAt: new Date(turnStartedAt).toISOString() }),
    ...(parentThreadId && { parentThreadId: remoteThreadId(desktopId, parentThreadId) }),
    ...(forkedFrom && {
      forkedFrom: { ...forkedFrom, threadId: remoteThreadId(desktopId, forkedFrom.threadId) },
    }),
  }
}

export function projectRemoteThreadSnapshot(desktopId: string, snapshot: ThreadSnapshot): ThreadSnapshot {
  return {
    ...snapshot,
    thread: projectRemoteThread(desktopId, snapshot.thread),
    runtimeItems: projectRemoteRuntimeItems(desktopId, snapshot.runtimeItems),
    ...('followUpQueue' in snapshot && {
      followUpQueue: projectRemoteFollowUpQueue(desktopId, snapshot.followUpQueue),
    }),
    ...(snapshot.pendingSteer && { pendingSteer: localFollowUp(desktopId, snapshot.pendingSteer) }),
  }
}

export function projectRemoteRuntimeItems<Item extends Pick<HostRuntimeItem, 'type' | 'payload'>>(
  desktopId: string,
  items: readonly Item[],
): Item[] {
  return items.map((item) => (item.type === 'user_message' ? withLocalContent(desktopId, item) : item))
}

export function projectRemoteFollowUpQueue(
  desktopId: string,
  queue: FollowUpQueue | null | undefined,
): FollowUpQueue | null {
  if (!Array.isArray(queue?.items)) return null
  return {
    ...queue,
    items: queue.items.map((item) => localFollowUp(desktopId, item)),
  }
}

function localFollowUp(desktopId: string, followUp: FollowUp): FollowUp {
  const { segments } = followUp
  return segments ? { ...followUp, segments: localSegments(desktopId, segments) as unknown[] } : followUp
}

/**
 * Converts the ids in a paired host's event to those of this window. The event needn't be validated yet:
 * values of an unexpected form are returned unchanged.
 */
export function projectRemoteThreadEvent<Event>(desktopId: string, event: Event): Event {
  return (isRecord(event) ? localThreadEvent(desktopId, event) : event) as Event
}

/** Replaces mentions of other hosts' threads with plain text, for a prompt to an agent on this machine. */
export function flattenRemoteThreadMentions(segments: readonly PromptSegment[]): PromptSegment[] {
  return segments.map((segment) =>
    segment.kind === 'thread' && isRemoteEntityId(segment.threadId, 'thread')
      ? { kind: 'text', content: segmentPromptText(segment) }
      : segment,
  )
}

export function localizeThreadMentions(
  thread: Pick<Thread, 'id' | 'remoteServerId'>,
  segments: PromptSegment[] | undefined,
): PromptSegment[] | undefined {
  const isRemote = thread.remoteServerId !== undefined || isRemoteEntityId(thread.id, 'thread')
  return !segments || isRemote ? segments : flattenRemoteThreadMentions(segments)
}

function localThreadEvent(desktopId: string, event: Fields): Fields {
  const batch = (value: Fields) => ({
    ...withLocalThreadId(desktopId, value),
    ...(Array.isArray(value.events) && {
      events: value.events.map((each) => localRuntimeEvent(desktopId, each)),
    }),
  })
  switch (event.type) {
    case 'thread-runtime-events-multi':
      if (!Array.isArray(event.batches)) break
      return {
        ...withLocalThreadId(desktopId, event),
        batches: event.batches.map((each) => (isRecord(each) ? batch(each) : each)),
      }
    case 'thread-runtime-events':
      return batch(event)
    case 'thread-runtime-event':
      return {
        ...withLocalThreadId(desktopId, event),
        ...(event.event !== undefined && { event: localRuntimeEvent(desktopId, event.event) }),
      }
    case 'thread-follow-up-queue':
      return {
        ...withLocalThreadId(desktopId, event),
        queue: projectRemoteFollowUpQueue(desktopId, event.queue as FollowUpQueue | null),
      }
    case 'thread-pending-steer': {
      const { pending } = event
      if (!isRecord(pending) || !('segments' in pending)) break
      return {
        ...withLocalThreadId(desktopId, event),
        pending: { ...pending, segments: localSegments(desktopId, pending.segments) },
      }
    }
    case 'remote-user-notification':
      if (typeof event.projectId !== 'string') break
      return {
        ...withLocalThreadId(desktopId, event),
        projectId: remoteProjectId(desktopId, event.projectId),
      }
  }
  return withLocalContent(desktopId, withLocalThreadId(desktopId, event))
}

function localRuntimeEvent(desktopId: string, event: unknown): unknown {
  return isRecord(event) ? withLocalContent(desktopId, withLocalThreadId(desktopId, event)) : event
}

function withLocalThreadId(desktopId: string, event: Fields): Fields {
  return typeof event.threadId === 'string'
    ? { ...event, threadId: remoteThreadId(desktopId, event.threadId) }
    : event
}

/**
 * Converts the ids of threads that a message's prompt mentions. The prompt is in the `content` of the
 * payload.
 */
function withLocalContent<Value extends { payload?: unknown }>(desktopId: string, value: Value): Value {
  const { payload } = value
  if (!isRecord(payload) || !Array.isArray(payload.content)) return value
  return { ...value, payload: { ...payload, content: localSegments(desktopId, payload.content) } }
}

function localSegments(desktopId: string, segments: unknown): unknown {
  if (!Array.isArray(segments)) return segments
  return segments.map((segment: unknown) =>
    isRecord(segment) &&
    segment.kind === 'thread' &&
    typeof segment.threadId === 'string' &&
    !isRemoteEntityId(segment.threadId, 'thread')
      ? { ...segment, threadId: remoteThreadId(desktopId, segment.threadId) }
      : segment,
  )
}
