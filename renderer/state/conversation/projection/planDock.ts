import { isSameList } from '../../../contracts/helpers/isSameList.ts'
import type { RuntimeItem, ThreadRuntimeState } from '../items/types.ts'
import { firstChangedIndex, seenItems, type SeenItems } from './firstChangedIndex.ts'
import {
  activeStepIndex,
  isEmptiedPlan,
  planDockStateOf,
  type PlanDockState,
  type PlanStep,
} from './planSteps.ts'
import { createProjectionCache } from './projectionCache.ts'

/*
 * Agents send their plan repeatedly, often without marking completed steps. So the latest plan is shown with
 * all steps as completed that its earlier versions mark as completed. Plans from before the thread switched
 * to its current agent are ignored.
 */

type Items = Readonly<Record<string, RuntimeItem>>
type CachedPlan = { seen: SeenItems; plans: readonly RuntimeItem[]; dock: PlanDockState | null }

const cache = createProjectionCache<CachedPlan>(200)

/** Returns null if there is no plan, if all its steps are completed, or if the user has dismissed it. */
export function selectThreadPlanDock(
  state: ThreadRuntimeState,
  threadId: string,
  retiredSourceItemId?: string,
): PlanDockState | null {
  const { dock } = currentPlan(state, threadId)
  return dock?.sourceItemId === retiredSourceItemId ? null : dock
}

export function indexAfterLastProviderHandoff(ids: readonly string[], items: Items): number {
  return ids.findLastIndex((id) => items[id]?.type === 'provider_handoff') + 1
}

/**
 * Returns all items that the current plan consists of. They stay loaded when other items are dropped to free
 * memory.
 */
export function latestPlanItemIds(ids: readonly string[], items: Items): Set<string> {
  const start = indexAfterLastProviderHandoff(ids, items)
  const latest = ids.findLast((id, index) => index >= start && items[id]?.type === 'plan')
  const current = new Set(latest === undefined ? [] : [latest])
  const plans = ids.slice(start).flatMap((id) => planDockStateOf(items[id]) ?? [])
  const last = plans.at(-1)
  if (!last) return current

  // Earlier versions of the plan may mark steps as completed that later versions don't. Keep those versions,
  // too.
  const done = countCompleted(last.steps)
  let first = plans.length - 1
  for (
    let index = first - 1;
    index >= 0 && areSimilar(plans[index]!.steps, plans[index + 1]!.steps);
    index--
  ) {
    for (const [text, count] of countCompleted(plans[index]!.steps)) {
      if (count <= (done.get(text) ?? 0)) continue
      done.set(text, count)
      first = index
    }
  }
  for (const plan of plans.slice(first)) current.add(plan.sourceItemId)
  return current
}

function currentPlan(state: ThreadRuntimeState, threadId: string): CachedPlan {
  const seen = seenItems(state, threadId)
  const cached = cache.get(threadId)
  const plans = planItems(threadId, seen, state.runtimeItemsByIdByThread[threadId] ?? {}, cached)
  if (cached && isSameList(cached.plans, plans)) {
    cached.seen = seen
    return cached
  }
  const made = { seen, plans, dock: mergedPlan(plans) }
  cache.set(threadId, made)
  return made
}

/**
 * Returns the plans since the thread switched to its current agent. Checks only items that are new or have
 * changed since the last call.
 */
function planItems(
  threadId: string,
  seen: SeenItems,
  items: Items,
  cached: CachedPlan | undefined,
): RuntimeItem[] {
  const start = firstChangedIndex(threadId, cached?.seen, seen)
  const found: RuntimeItem[] = []
  for (let index = seen.ids.length - 1; index >= start; index--) {
    const item = items[seen.ids[index]!]
    if (item?.type === 'provider_handoff') return found.reverse()
    // A sub-agent's plan doesn't belong to the thread.
    if (item?.type === 'plan' && !item.parentItemId) found.push(item)
  }
  const known = start > 0 && cached ? cached.plans : []
  const earlier = known.flatMap(({ id }) => (found.some((item) => item.id === id) ? [] : (items[id] ?? [])))
  return [...earlier, ...found.reverse()]
}

function mergedPlan(plans: readonly RuntimeItem[]): PlanDockState | null {
  let merged: PlanDockState | null = null
  for (const item of plans) {
    if (isEmptiedPlan(item)) merged = null
    const plan = planDockStateOf(item)
    if (!plan) continue
    const steps: PlanStep[] =
      merged && areSimilar(merged.steps, plan.steps) ? carryCompletion(merged.steps, plan.steps) : plan.steps
    merged = steps === plan.steps ? plan : { ...plan, steps, activeIndex: activeStepIndex(steps) }
  }
  return merged?.steps.every(({ status }) => status === 'completed') ? null : merged
}

/**
 * Marks steps as completed that are pending in the later plan, but were completed in the earlier one. If
 * several steps have the same text, marks as many of them as were completed.
 */
function carryCompletion(earlier: readonly PlanStep[], later: PlanStep[]): PlanStep[] {
  const done = countCompleted(earlier)
  const met = new Map<string, number>()
  let hasChanged = false
  const steps = later.map((step): PlanStep => {
    const occurrence = (met.get(step.text) ?? 0) + 1
    met.set(step.text, occurrence)
    if (step.status !== 'pending' || occurrence > (done.get(step.text) ?? 0)) return step
    hasChanged = true
    return { text: step.text, status: 'completed' }
  })
  return hasChanged ? steps : later
}

function countCompleted(steps: readonly PlanStep[]): Map<string, number> {
  const counts = new Map<string, number>()
  for (const { text, status } of steps) {
    if (status === 'completed') counts.set(text, (counts.get(text) ?? 0) + 1)
  }
  return counts
}

/**
 * Whether two plans are versions of the same plan. They must share at least two steps, in the same order. If
 * either plan has only one step, the first steps must be equal.
 */
function areSimilar(a: readonly PlanStep[], b: readonly PlanStep[]): boolean {
  if (a.length === 0 || b.length === 0) return false
  if (a.length === 1 || b.length === 1) return a[0]!.text === b[0]!.text
  return commonSteps(a, b) >= 2
}

function commonSteps(a: readonly PlanStep[], b: readonly PlanStep[]): number {
  let row = Array.from<number>({ length: b.length + 1 }).fill(0)
  for (const { text } of a) {
    const next = [0]
    for (const [index, step] of b.entries()) {
      next.push(step.text === text ? row[index]! + 1 : Math.max(row[index + 1]!, next[index]!))
    }
    row = next
  }
  return row.at(-1)!
}
