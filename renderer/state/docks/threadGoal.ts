import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { RuntimePayload } from '../../contracts/records/threads/runtimeEvent.ts'
import { hasUnlocatedRuntimeControl } from '../../runtime/history/runtimeHistoryState.ts'
import { firstChangedIndex, seenItems, type SeenItems } from '../conversation/projection/firstChangedIndex.ts'
import { itemPayloadOfType } from '../conversation/projection/itemPayload.ts'
import { createProjectionCache } from '../conversation/projection/projectionCache.ts'
import type { RuntimeItem, ThreadRuntimeState } from '../conversation/items/types.ts'
import type { DismissedGoal } from './dismissedDocks.ts'

export type GoalAction = 'edit' | 'pause' | 'resume' | 'clear'

/** The goal that a thread's agent pursues over many turns. */
export type ThreadGoalSummary = {
  sourceItemId: string
  itemState: RuntimeItem['state']
  objective: string
  /** `active`, `complete`, `failed`, `cancelled` or another status defined by the agent. */
  status: string
  /** What was last done to the goal. Never `cleared`, because a cleared goal has no summary. */
  action?: string
  /** What the user can do with the goal now. */
  availableActions?: GoalAction[]
  tokenBudget?: number
  tokensUsed?: number
  timeUsedSeconds?: number
  iterations?: number
  lastReason?: string
  updatedAt?: string
}

type CachedGoal = { seen: SeenItems; item: RuntimeItem | undefined; summary: ThreadGoalSummary | null }

const cache = createProjectionCache<CachedGoal>(200)

/**
 * Returns the latest goal since the thread switched to its current agent. Null after the goal was cleared.
 */
export function selectThreadGoalSummary(
  state: ThreadRuntimeState,
  threadId: string,
): ThreadGoalSummary | null {
  // The thread has another goal, whose place in the history isn't known yet. That may be the newest goal, so
  // show none until it is known.
  if (hasUnlocatedRuntimeControl(threadId)) return null
  const seen = seenItems(state, threadId)
  const cached = cache.get(threadId)
  const item = findLatestGoal(state, threadId, seen, cached)
  if (cached && cached.item === item) {
    cached.seen = seen
    return cached.summary
  }
  const made = item ? summarize(item) : null
  // Agents often report an unchanged goal again. Return the same object then, so that nothing renders again.
  const summary = cached && isSameData(cached.summary, made) ? cached.summary : made
  cache.set(threadId, { seen, item, summary })
  return summary
}

export function selectThreadGoalItem(state: ThreadRuntimeState, threadId: string): RuntimeItem | null {
  const itemId = selectThreadGoalSummary(state, threadId)?.sourceItemId
  return (itemId && state.runtimeItemsByIdByThread[threadId]?.[itemId]) || null
}

/** Returns null while the goal is unchanged since the user dismissed it. */
export function selectVisibleThreadGoal(
  state: ThreadRuntimeState,
  threadId: string,
  dismissed: DismissedGoal | undefined,
): ThreadGoalSummary | null {
  const item = dismissed && selectThreadGoalItem(state, threadId)
  const isDismissed =
    item?.id === dismissed?.sourceItemId && item && goalFingerprint(item) === dismissed?.fingerprint
  return isDismissed ? null : selectThreadGoalSummary(state, threadId)
}

const fingerprints = new WeakMap<RuntimeItem, string>()

export function goalFingerprint(item: RuntimeItem): string {
  let fingerprint = fingerprints.get(item)
  if (fingerprint === undefined) {
    fingerprint = JSON.stringify([item.state, item.payload])
    fingerprints.set(item, fingerprint)
  }
  return fingerprint
}

/** Searches only from the first item that was added or changed since the last call. */
function findLatestGoal(
  state: ThreadRuntimeState,
  threadId: string,
  seen: SeenItems,
  cached: CachedGoal | undefined,
): RuntimeItem | undefined {
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const start = firstChangedIndex(threadId, cached?.seen, seen)
  for (let index = seen.ids.length - 1; index >= start; index -= 1) {
    const item = items[seen.ids[index]!]
    if (item?.type === 'provider_handoff') return undefined
    if (itemPayloadOfType(item, 'goal')) return item
  }
  return start > 0 && cached?.item ? items[cached.item.id] : undefined
}

function summarize({ id, state, payload }: RuntimeItem): ThreadGoalSummary | null {
  const objective = textOf(payload, 'objective')?.replace(/\s+/g, ' ').trim()
  if (!objective || payload.action === 'cleared') return null
  const { availableActions } = payload
  const optional = {
    action: textOf(payload, 'action'),
    availableActions: Array.isArray(availableActions) ? (availableActions as GoalAction[]) : undefined,
    tokenBudget: numberOf(payload, 'tokenBudget'),
    tokensUsed: numberOf(payload, 'tokensUsed'),
    timeUsedSeconds: numberOf(payload, 'timeUsedSeconds'),
    iterations: numberOf(payload, 'iterations'),
    lastReason: textOf(payload, 'lastReason'),
    updatedAt: payload.updatedAt,
  }
  return {
    sourceItemId: id,
    itemState: state,
    objective,
    status: textOf(payload, 'status') ?? 'active',
    ...Object.fromEntries(Object.entries(optional).filter(([, value]) => value !== undefined)),
  }
}

function textOf(payload: RuntimePayload, field: string): string | undefined {
  const value = payload[field]
  return typeof value === 'string' && value ? value : undefined
}

function numberOf(payload: RuntimePayload, field: string): number | undefined {
  const value = payload[field]
  return typeof value === 'number' ? value : undefined
}
