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

/** The turn times that go with a new status: a live one starts a turn or keeps it, any other ends it. */
export function turnTimesForStatus(
  thread: TurnTimes & Pick<Thread, 'status' | 'updatedAt'>,
  status: ThreadStatus,
  { enteredLiveAt, nowIso }: { enteredLiveAt: string; nowIso: string },
): TurnTimes {
  const { activeTurnStartedAt, lastTurnStartedAt, lastTurnEndedAt, turnWaitedMs } = thread
  // One whose agent only starts has no turn yet, and may have rested for days.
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

/** Adds the turn that ended with a change of the thread's row, unless the host has told of it already. */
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

/** Adds the turn of which the host says that it has just ended. After a break in the connection it may say so again. */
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

/** Joins two lists by start and end, sorted. A turn that knows its anchor wins; the old list when nothing is new. */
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

/** The last thing the agent did: what the user said or switched since belongs to the next turn. */
function findTurnAnchor(state: TurnState, threadId: string): string | null {
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const anchor = state.runtimeItemIdsByThread[threadId]?.findLast((id) => {
    const item = items[id]
    return item !== undefined && !item.parentItemId && !openingTypes.has(item.type)
  })
  return anchor ?? null
}

/** What the user said or switched. */
export const openingTypes: ReadonlySet<string> = new Set(['user_message', 'provider_handoff', 'model_switch'])
