/*
 * Combines what a thread has, from the app store, with what the user has dismissed, from the dock
 * stores. The hooks first read the thread's dismissals and then pass them to a selector on the app
 * store, so a change on either side updates the component. The summary takes the goal and the plan
 * from its caller and adds the counts. The check for dock content applies the same visibility
 * rules, but reduces them to one boolean.
 */
import { useMemo } from 'react'
import type { PlanDockState } from '../conversation/projection/planSteps.ts'
import { selectThreadPlanDock } from '../conversation/projection/planDock.ts'
import type { ThreadRuntimeState } from '../conversation/items/types.ts'
import { useAppStore } from '../app/store.ts'
import { selectSubAgentItemIds } from '../selectors/subAgents.ts'
import { useGoalDockDismissStore, useSubAgentDockDismissStore } from './dismissedDocks.ts'
import { selectVisibleThreadGoal, type ThreadGoalSummary } from './threadGoal.ts'
import {
  hasVisibleTasks,
  useBackgroundTasksDockStore,
  useVisibleBackgroundTasks,
} from './useBackgroundTasksDockStore.ts'
import { useTodoDockStore } from './useTodoDockStore.ts'

/*
 * What the docks (small panels) of a thread show: its goal, its plan, its sub-agents and its background
 * tasks.
 */

export function useVisibleThreadGoal(threadId: string): ThreadGoalSummary | null {
  const dismissed = useGoalDockDismissStore((state) => state.dismissedByThread[threadId])
  return useAppStore((state) => selectVisibleThreadGoal(state, threadId, dismissed))
}

export function selectVisibleThreadPlan(
  state: ThreadRuntimeState,
  threadId: string,
  retiredSourceItemId: string | undefined,
): PlanDockState | null {
  return selectThreadPlanDock(state, threadId, retiredSourceItemId)
}

export function useVisibleThreadPlan(threadId: string): PlanDockState | null {
  // A thread without a record in the dock store has no hidden plan, which gives undefined here.
  const retiredId = useTodoDockStore((state) => state.byThreadId[threadId]?.retiredSourceItemId)
  return useAppStore((state) => selectVisibleThreadPlan(state, threadId, retiredId))
}

export type ThreadDockSummary = {
  goal: ThreadGoalSummary | null
  plan: PlanDockState | null
  agentCount: number
  backgroundTaskCount: number
}

/**
 * Returns the same object until the goal, the plan or one of the counts changes. `goal` and `plan`
 * are compared by identity, so the caller should pass the objects that the selectors return.
 */
export function useThreadDockSummary(
  threadId: string,
  goal: ThreadGoalSummary | null,
  plan: PlanDockState | null,
): ThreadDockSummary {
  const dismissed = useSubAgentDockDismissStore((state) => state.dismissedByThread[threadId])
  const agentCount = useAppStore((state) => countVisibleSubAgents(state, threadId, dismissed))
  // Dismissal applies to the list as a whole, so this is either the number of all tasks or 0.
  const backgroundTaskCount = useVisibleBackgroundTasks(threadId).length
  return useMemo(
    () => ({ goal, plan, agentCount, backgroundTaskCount }),
    [goal, plan, agentCount, backgroundTaskCount],
  )
}

/**
 * Sub-agents are dismissed one by one. With the items a, b and c and the dismissed ids a and x,
 * the count is 2. Subtracting the size of the set would give 1, because it would also count x,
 * which isn't in the thread.
 */
function countVisibleSubAgents(
  state: ThreadRuntimeState,
  threadId: string,
  dismissed: ReadonlySet<string> | undefined,
): number {
  const itemIds = selectSubAgentItemIds(state, threadId)
  return dismissed ? itemIds.filter((id) => !dismissed.has(id)).length : itemIds.length
}

/** Whether any dock (a small panel, such as that of the plan) has something to show for the thread. */
export function useThreadHasDockContent(threadId: string | null): boolean {
  // Hooks have to run in the same order on each render, so there can be no early return for null.
  // The empty id only fills the lookups, and the null check below decides the result.
  const id = threadId ?? ''
  const retiredPlanId = useTodoDockStore((state) => state.byThreadId[id]?.retiredSourceItemId)
  const dismissedGoal = useGoalDockDismissStore((state) => state.dismissedByThread[id])
  const dismissedAgents = useSubAgentDockDismissStore((state) => state.dismissedByThread[id])
  const dismissedTasks = useBackgroundTasksDockStore((state) => state.dismissedTasksKeyByThread[id])
  // Yields a boolean, so the component renders again for a store update only when the answer
  // flips, not on each change to a goal or task.
  return useAppStore(
    (state) =>
      threadId !== null &&
      (selectVisibleThreadPlan(state, id, retiredPlanId) !== null ||
        selectVisibleThreadGoal(state, id, dismissedGoal) !== null ||
        countVisibleSubAgents(state, id, dismissedAgents) > 0 ||
        hasVisibleTasks(state.runtimeBackgroundTasksByThread[id], dismissedTasks)),
  )
}
