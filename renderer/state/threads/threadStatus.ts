import type { ThreadRuntimeUpdate } from '../../contracts/records/hosts/hostEvent.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { withFields } from '../app/recordKeys.ts'
import { pendingGuiLaunches, unconfirmedLaunches, withPendingLaunches } from './pendingLaunches.ts'
import type { PendingThreads } from './pendingThread.ts'

/*
 * Where the status of a thread is decided. Hosts tell it in rows, events and lists of what they run; the user sends
 * messages that they don't know yet, and looks at threads. All of it comes through here, and nothing else writes one.
 */

type Standing = Pick<Thread, 'status' | 'attention'>

/** What a complete history of the thread shows. */
export type HistoryEvidence = { runtimeItems: readonly { id: string }[] }

/**
 * The record to store when a host reports a thread, and what is pending afterwards. A message that the user just sent
 * may not have reached the host when it made its report: until the host shows the message, the thread stays as live as
 * the user sees it. The incoming record itself when nothing of the held one is to be kept.
 */
export function reconcileSnapshotThread(
  local: Thread,
  incoming: Thread,
  pending: PendingThreads,
  evidence?: HistoryEvidence,
): { thread: Thread; pending: PendingThreads } {
  if (!isSameThread(local, incoming)) return { thread: incoming, pending }
  const thread = keepOwnKnowledge(local, incoming)
  const launches = pendingGuiLaunches(pending, local.id)
  if (launches.length === 0) return { thread, pending }
  if (hasHostTakenOver(incoming)) return { thread, pending: withPendingLaunches(pending, local.id, []) }
  if (local.status !== 'working') return { thread, pending }
  const left = evidence ? unconfirmedLaunches(launches, evidence.runtimeItems) : launches
  const { status, attention, activeTurnStartedAt, lastTurnStartedAt, lastTurnEndedAt, turnWaitedMs } = local
  const times = { activeTurnStartedAt, lastTurnStartedAt, lastTurnEndedAt, turnWaitedMs }
  return {
    thread: left.length > 0 ? withFields(thread, { status, attention, ...times }) : thread,
    pending: withPendingLaunches(pending, local.id, left),
  }
}

function isSameThread(a: Thread, b: Thread): boolean {
  return a.agentKind === b.agentKind && a.presentationMode === b.presentationMode
}

function hasHostTakenOver({ archived, status }: Thread): boolean {
  return archived || busyStatuses.has(status)
}

const busyStatuses: ReadonlySet<string> = new Set(['working', 'needs_approval', 'needs_reply', 'error'])

/** A host's record, with what only this window knows kept from the one it has. */
function keepOwnKnowledge(local: Thread, incoming: Thread): Thread {
  const isSameSession = local.sessionRef?.providerSessionId === incoming.sessionRef?.providerSessionId
  return withFields(incoming, {
    ...(local.updatedAt > incoming.updatedAt && { updatedAt: local.updatedAt }),
    ...(isSeenDifferently(local, incoming) && { status: local.status }),
    // Rows of a catalogue leave out what the live session reports once.
    ...(isSameSession && !incoming.slashCommands && { slashCommands: local.slashCommands }),
  })
}

/**
 * `finished` is an idle thread whose last turn nobody looked at. Whether anybody did is known here, unless a row that
 * knows of that turn's end says that it was seen on another device. A newer row may also tell of a turn that ended since.
 */
function isSeenDifferently(local: Thread, incoming: Thread): boolean {
  if (local.status === 'finished') {
    const { lastTurnEndedAt } = incoming
    const isSeenElsewhere = lastTurnEndedAt !== undefined && lastTurnEndedAt >= (local.lastTurnEndedAt ?? '')
    return incoming.status === 'idle' && !isSeenElsewhere
  }
  return local.status === 'idle' && incoming.status === 'finished' && incoming.updatedAt <= local.updatedAt
}

/** After a report of the live state. A thread that comes to rest out of sight is `finished` until somebody looks at it. */
export function statusAfterUpdate(
  thread: Thread,
  update: Pick<ThreadRuntimeUpdate, 'status' | 'attention' | 'forceCloseActiveTurn'>,
  pending: PendingThreads,
  isVisible: boolean,
): { standing: Standing; pending: PendingThreads } {
  const { status, attention, forceCloseActiveTurn } = update
  if (status !== 'idle') return { standing: { status, attention }, pending }
  const reconciled = forceCloseActiveTurn
    ? { standing: { status, attention }, pending }
    : statusAfterSnapshot(thread, { status, attention }, pending)
  const { standing } = reconciled
  if (standing.status !== 'idle' && standing.status !== 'finished') return reconciled
  const isNews = (thread.status === 'working' || thread.status === 'finished') && !isVisible
  return { ...reconciled, standing: { ...standing, status: isNews ? 'finished' : 'idle' } }
}

/** After a list of what the host runs. */
export function statusAfterSnapshot(
  thread: Thread,
  told: Standing,
  pending: PendingThreads,
): { standing: Standing; pending: PendingThreads } {
  if (thread.presentationMode !== 'gui') return { standing: told, pending }
  // What runs says nothing of who has looked.
  const live = { ...thread, ...told, lastTurnEndedAt: undefined }
  const reconciled = reconcileSnapshotThread(thread, live, pending)
  const { status, attention } = reconciled.thread
  return { standing: { status, attention }, pending: reconciled.pending }
}

export const starting = { status: 'launching', attention: 'none' } satisfies Standing
export const atWork = { status: 'working', attention: 'working' } satisfies Standing
export const atRest = { status: 'idle', attention: 'none' } satisfies Standing
export const asleep = { status: 'inactive', attention: 'none' } satisfies Standing
export const withoutSession = { ...asleep, sessionConfigOptions: null } satisfies Partial<Thread>

/** A finished turn that the user now sees is no news any more. */
export function seenThread(thread: Thread): Thread {
  return thread.status === 'finished' ? { ...thread, status: 'idle' } : thread
}
