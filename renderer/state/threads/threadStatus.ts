import type { ThreadRuntimeUpdate } from '../../contracts/records/hosts/hostEvent.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { withFields } from '../app/recordKeys.ts'
import { pendingGuiLaunches, unconfirmedLaunches, withPendingLaunches } from './pendingLaunches.ts'
import type { PendingThreads } from './pendingThread.ts'

/*
 * Decides the status of a thread. Hosts report it in lists of threads, in events, and in lists of what is
 * running. The user may have sent a message that the host hasn't received yet, or seen the result of the last
 * turn. All of this is combined here.
 */

type Standing = Pick<Thread, 'status' | 'attention'>

/** The thread's complete history on the host, which shows which of the sent messages have arrived there. */
export type HistoryEvidence = { runtimeItems: readonly { id: string }[] }

/**
 * Merges a thread that a host reports with the local one, and returns what is still pending. The host may
 * have made its report before it received a message that the user just sent. Until the host shows that
 * message, the thread keeps its local status. If nothing local is kept, the returned thread is `incoming`
 * itself.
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

/** Returns the thread as the host has sent it, completed with what only this window has recorded. */
function keepOwnKnowledge(local: Thread, incoming: Thread): Thread {
  const isSameSession = local.sessionRef?.providerSessionId === incoming.sessionRef?.providerSessionId
  return withFields(incoming, {
    ...(local.updatedAt > incoming.updatedAt && { updatedAt: local.updatedAt }),
    ...(isSeenDifferently(local, incoming) && { status: local.status }),
    // The host's lists of threads omit the slash commands, because only the running agent knows them. So keep
    // the known ones.
    ...(isSameSession && !incoming.slashCommands && { slashCommands: local.slashCommands }),
  })
}

/**
 * Whether the two statuses only differ in whether the user has seen the last turn (`finished` means idle with
 * an unseen turn). The local status is then kept, because the host may not know yet what this window has
 * shown. Exceptions: the host's record shows that the turn was seen on another device, or that a newer turn
 * has ended.
 */
function isSeenDifferently(local: Thread, incoming: Thread): boolean {
  if (local.status === 'finished') {
    const { lastTurnEndedAt } = incoming
    const isSeenElsewhere = lastTurnEndedAt !== undefined && lastTurnEndedAt >= (local.lastTurnEndedAt ?? '')
    return incoming.status === 'idle' && !isSeenElsewhere
  }
  return local.status === 'idle' && incoming.status === 'finished' && incoming.updatedAt <= local.updatedAt
}

/**
 * Returns the status after a live report. A thread that becomes idle while it isn't visible is `finished`
 * until the user views it.
 */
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

/**
 * Returns the thread's status after the host has reported that it is idle, or has listed what it is running.
 */
export function statusAfterSnapshot(
  thread: Thread,
  told: Standing,
  pending: PendingThreads,
): { standing: Standing; pending: PendingThreads } {
  if (thread.presentationMode !== 'gui') return { standing: told, pending }
  // The host reports a thread as idle even if the user hasn't seen the last turn. With `lastTurnEndedAt`, it
  // would count as seen on another device, so leave the time out.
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

/** Marks the thread's finished turn as seen. */
export function seenThread(thread: Thread): Thread {
  return thread.status === 'finished' ? { ...thread, status: 'idle' } : thread
}
