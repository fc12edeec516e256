import type { Thread } from '../../contracts/records/threads/thread.ts'
import { withFields } from '../app/recordKeys.ts'
import {
  type PendingGuiLaunch,
  pendingGuiLaunches,
  settleLaunches,
  settlePendingLaunch,
} from './launchTracking.ts'
import { mergeThreadRecord } from './mergeThreadRecord.ts'

/** What a snapshot of the thread's history shows; `runtimeItems` oldest first. */
export type SnapshotEvidence = {
  /** The history is complete up to now. */
  runtimeStateCurrent: boolean
  completedTurns: readonly { anchorItemId?: string | null }[]
  runtimeItems: readonly { id: string }[]
}

/**
 * The record to store when a host reports a thread. A message that the user just sent may not have reached the host
 * when it made its report: until the host shows the message, the thread stays as live as the user sees it.
 */
export function reconcileSnapshotThread(
  local: Thread | undefined,
  incoming: Thread,
  evidence?: SnapshotEvidence,
): Thread {
  if (!local || local.presentationMode !== 'gui' || !isSameThread(local, incoming)) return incoming
  const launches = pendingGuiLaunches(incoming.id)
  if (launches.size > 0 && hasHostTakenOver(incoming)) {
    settlePendingLaunch(incoming.id)
    return incoming
  }
  if (launches.size === 0 || local.status !== 'working') {
    return evidence?.runtimeStateCurrent ? incoming : mergeThreadRecord(local, incoming)
  }
  if (evidence && (evidence.runtimeStateCurrent || evidence.completedTurns.length > 0)) {
    settleLaunches(incoming.id, confirmedLaunches(launches, evidence))
    if (pendingGuiLaunches(incoming.id).size === 0) return incoming
  }
  if (!olderStatuses.has(incoming.status)) return incoming
  const { status, attention, activeTurnStartedAt, lastTurnStartedAt, lastTurnEndedAt } = local
  return withFields(incoming, {
    status,
    attention,
    updatedAt: local.updatedAt > incoming.updatedAt ? local.updatedAt : incoming.updatedAt,
    activeTurnStartedAt,
    lastTurnStartedAt,
    lastTurnEndedAt,
  })
}

const olderStatuses: ReadonlySet<string> = new Set(['idle', 'finished', 'inactive', 'launching'])
const busyStatuses: ReadonlySet<string> = new Set(['working', 'needs_approval', 'needs_reply', 'error'])

function hasHostTakenOver(incoming: Thread): boolean {
  return incoming.archived || busyStatuses.has(incoming.status)
}

function isSameThread(a: Thread, b: Thread): boolean {
  return (
    a.id === b.id &&
    a.agentKind === b.agentKind &&
    a.presentationMode === b.presentationMode &&
    a.remoteServerId === b.remoteServerId
  )
}

/** The messages that the host holds and has answered, or would show in a history that is complete. */
function confirmedLaunches(
  launches: ReadonlySet<PendingGuiLaunch>,
  { runtimeStateCurrent, completedTurns, runtimeItems }: SnapshotEvidence,
): PendingGuiLaunch[] {
  const positions = new Map(runtimeItems.map(({ id }, index) => [id, index]))
  const lastTurnEnd = Math.max(
    -1,
    ...completedTurns.map((turn) => positions.get(turn.anchorItemId ?? '') ?? -1),
  )
  return [...launches].filter((launch) => {
    const position = positions.get(launch.userMessageItemId ?? '')
    if (position !== undefined) launch.canonicalMessageSeen = true
    return (runtimeStateCurrent && launch.canonicalMessageSeen) || (position ?? Infinity) <= lastTurnEnd
  })
}
