import type { HostCompletedTurn } from '../../../contracts/records/threads/runtimeEvent.ts'
import {
  isTurnActiveStatus,
  type Thread,
  type ThreadStatus,
} from '../../../contracts/records/threads/thread.ts'
import type { CompletedTurn, ThreadRuntimeState } from './types.ts'

export type TurnTimes = Pick<
  Thread,
  'activeTurnStartedAt' | 'lastTurnStartedAt' | 'lastTurnEndedAt' | 'turnWaitedMs'
>

/**
 * Returns the turn times for a new status. A live status starts or continues a turn, and any other ends it.
 */
export function turnTimesForStatus(
  thread: TurnTimes & Pick<Thread, 'status' | 'updatedAt'>,
  status: ThreadStatus,
  { enteredLiveAt, nowIso }: { enteredLiveAt: string; nowIso: string },
): TurnTimes {
  const { activeTurnStartedAt, lastTurnStartedAt, lastTurnEndedAt, turnWaitedMs } = thread
  // While an agent is only starting, its thread has no turn yet. Don't count from the thread's last update
  // then, because the thread may have been idle for days.
  const wasLive =
    isTurnActiveStatus(thread.status) && (thread.status !== 'launching' || !!activeTurnStartedAt)
  const runningSince = activeTurnStartedAt || thread.updatedAt
  if (isTurnActiveStatus(status)) {
    const startedAt = wasLive ? runningSince || enteredLiveAt : enteredLiveAt
    const waited = wasLive ? turnWaitedMs : undefined
    return { activeTurnStartedAt: startedAt, lastTurnStartedAt, lastTurnEndedAt, turnWaitedMs: waited }
  }
  return wasLive
    ? {
        activeTurnStartedAt: undefined,
        lastTurnStartedAt: runningSince || nowIso,
        lastTurnEndedAt: nowIso,
        turnWaitedMs,
      }
    : { activeTurnStartedAt, lastTurnStartedAt, lastTurnEndedAt, turnWaitedMs }
}

type TurnState = Pick<
  ThreadRuntimeState,
  'runtimeItemIdsByThread' | 'runtimeItemsByIdByThread' | 'runtimeCompletedTurnsByThread'
>

/** Adds the turn that ended when the thread's status changed, unless the host has already reported it. */
export function recordTurnFromThreadRow(
  state: TurnState,
  threadId: string,
  before: Thread,
  times: TurnTimes,
): Partial<TurnState> {
  if (!isTurnActiveStatus(before.status) || times.activeTurnStartedAt) return {}
  const startedAt = Date.parse(times.lastTurnStartedAt ?? '')
  const endedAt = Date.parse(times.lastTurnEndedAt ?? '')
  const isKnown =
    times.lastTurnStartedAt === before.lastTurnStartedAt && times.lastTurnEndedAt === before.lastTurnEndedAt
  if (Number.isNaN(startedAt) || Number.isNaN(endedAt) || isKnown) return {}

  const turns = state.runtimeCompletedTurnsByThread[threadId] ?? []
  const anchorItemId = findTurnAnchor(state, threadId)
  const isRecorded = turns.some(
    (turn) =>
      (turn.startedAt === startedAt && turn.endedAt === endedAt) ||
      (anchorItemId !== null && turn.anchorItemId === anchorItemId),
  )
  if (isRecorded) return {}
  const turn = { startedAt, endedAt, anchorItemId, waitedMs: times.turnWaitedMs, isEstimated: true } as const
  const merged = mergeCompletedTurns(turns, [turn])
  return { runtimeCompletedTurnsByThread: { ...state.runtimeCompletedTurnsByThread, [threadId]: merged } }
}

/** Adds a turn that the host reports as just ended. The host may repeat this after a reconnect. */
export function recordReportedTurn(
  { runtimeCompletedTurnsByThread: byThread }: Pick<TurnState, 'runtimeCompletedTurnsByThread'>,
  threadId: string,
  { startedAt, endedAt, ...rest }: HostCompletedTurn,
): Partial<TurnState> {
  const turn = { ...rest, startedAt: Date.parse(startedAt), endedAt: Date.parse(endedAt) }
  const told = (byThread[threadId] ?? []).filter(({ isEstimated }) => !isEstimated)
  const isNews = told.every((known) => known.endedAt < turn.endedAt)
  return isNews ? { runtimeCompletedTurnsByThread: { ...byThread, [threadId]: [...told, turn] } } : {}
}

/**
 * Merges two lists of turns, sorted by start and end. If both contain the same turn, the record that names
 * its last item is used. Returns the old list if nothing is new.
 */
export function mergeCompletedTurns(existing: CompletedTurn[], incoming: CompletedTurn[]): CompletedTurn[] {
  if (incoming.length === 0) return existing
  const byKey = new Map<string, CompletedTurn>()
  for (const turn of [...existing, ...incoming]) {
    const key = `${turn.startedAt}:${turn.endedAt}`
    const kept = byKey.get(key)
    if (!kept || (!kept.anchorItemId && turn.anchorItemId)) byKey.set(key, turn)
  }
  const merged = [...byKey.values()]
  const hasChanged =
    merged.length !== existing.length || merged.some((turn, index) => turn !== existing[index])
  return hasChanged ? merged.sort((a, b) => a.startedAt - b.startedAt || a.endedAt - b.endedAt) : existing
}

/**
 * Returns the last item of the turn that has just ended. Skips messages by the user and switches to another
 * agent or model after it, because these belong to the next turn.
 */
function findTurnAnchor(state: TurnState, threadId: string): string | null {
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const anchor = state.runtimeItemIdsByThread[threadId]?.findLast((id) => {
    const item = items[id]
    return item !== undefined && !item.parentItemId && !openingTypes.has(item.type)
  })
  return anchor ?? null
}

/** Items by which the user starts a turn: messages, and switches to another agent or model. */
export const openingTypes: ReadonlySet<string> = new Set(['user_message', 'provider_handoff', 'model_switch'])
