import { use, useEffect, useState } from 'react'
import { useShallow } from 'zustand/shallow'
import { useTextMemo } from '../../frame/text/memo.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { HasSidePanelContext } from '../../shell/chrome/panelContexts.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useGoalDockDismissStore } from '../../state/docks/dismissedDocks.ts'
import { useVisibleThreadGoal, useVisibleThreadPlan } from '../../state/docks/threadDocks.ts'
import { selectThreadGoalItem, type ThreadGoalSummary } from '../../state/docks/threadGoal.ts'
import { useTodoDockStore } from '../../state/docks/useTodoDockStore.ts'
import type { PlanDockState } from '../../state/conversation/projection/planSteps.ts'
import {
  type ErrorDockState,
  selectErrorDockStates,
  selectStatusError,
  withoutStatusErrors,
  withStatusError,
} from '../compose/errorDockStates.ts'
import type { ThreadDockPlacement } from '../docks/kit/dockContexts.tsx'

export type ThreadDockState = {
  docksPlacement: ThreadDockPlacement
  todoDockCollapsed: boolean
  todoDockState: PlanDockState | null
  goalDockState: ThreadGoalSummary | null
  errorDockStates: readonly ErrorDockState[]
  /**
   * The id of the plan that a panel shows, above the composer or at the side. The conversation then omits it.
   */
  hiddenRuntimeItemId: string | undefined
  /** Changes when the panels above the composer need more or less space. */
  dockLayoutToken: string | undefined
  onGoalDockDismiss: () => void
  onDismissError: (sourceItemId: string) => void
  onTodoDockCollapsedChange: (collapsed: boolean) => void
  onTodoDockRetire: () => void
}

/**
 * Returns the state of the panels above a thread's composer. Returns the same object while an answer streams,
 * so that the panels don't re-render. Dismissed errors are remembered as long as the pane exists.
 */
export function useThreadDockState(threadId: string): ThreadDockState {
  const hasSidePanel = use(HasSidePanelContext)
  const docksPlacement = useSharedSettingsStore((settings) =>
    hasSidePanel ? settings.threadDocksPlacement : 'composer',
  )
  const todoDockCollapsed = useTodoDockStore(
    (state) => state.byThreadId[threadId]?.collapsed ?? state.defaultCollapsed,
  )
  const todoDockState = useVisibleThreadPlan(threadId)
  const goalDockState = useVisibleThreadGoal(threadId)
  const itemErrors = useAppStore(useShallow((state) => selectErrorDockStates(state, threadId)))
  const statusError = useAppStore(useShallow((state) => selectStatusError(state, threadId)))
  const [dismissedIds, setDismissedIds] = useState<readonly string[]>([])
  const stillDismissed = statusError ? dismissedIds : withoutStatusErrors(dismissedIds)
  if (stillDismissed !== dismissedIds) setDismissedIds(stillDismissed)
  useRevivedPlan(threadId)

  return useTextMemo(() => {
    const planId = todoDockState?.sourceItemId
    const tokens = [
      goalDockState && `goal:${goalDockState.sourceItemId}`,
      planId && `todo:${planId}:${docksPlacement}:${todoDockCollapsed ? 'collapsed' : 'expanded'}`,
    ]
    return {
      docksPlacement,
      todoDockCollapsed,
      todoDockState,
      goalDockState,
      errorDockStates: withStatusError(itemErrors, statusError).filter(
        ({ sourceItemId }) => !dismissedIds.includes(sourceItemId),
      ),
      hiddenRuntimeItemId: planId,
      dockLayoutToken: tokens.filter(Boolean).join('|') || undefined,
      onGoalDockDismiss: () => dismissThreadGoal(threadId),
      onDismissError: (sourceItemId) => setDismissedIds((ids) => [...ids, sourceItemId]),
      onTodoDockCollapsedChange: (collapsed) => useTodoDockStore.getState().setCollapsed(threadId, collapsed),
      onTodoDockRetire: () => useTodoDockStore.getState().retire(threadId, planId),
    }
  }, [
    threadId,
    docksPlacement,
    todoDockCollapsed,
    todoDockState,
    goalDockState,
    itemErrors,
    statusError,
    dismissedIds,
  ])
}

export function dismissThreadGoal(threadId: string): void {
  const item = selectThreadGoalItem(useAppStore.getState(), threadId)
  if (item) useGoalDockDismissStore.getState().dismiss(threadId, item)
}

/** If the user has dismissed a plan and the agent then changes it, shows the plan again. */
function useRevivedPlan(threadId: string): void {
  const retiredId = useTodoDockStore((state) => state.byThreadId[threadId]?.retiredSourceItemId)
  useEffect(() => {
    if (!retiredId) return
    // Compare the content, because reading the history again creates new objects for the same plan.
    const read = () => useAppStore.getState().runtimeItemsByIdByThread[threadId]?.[retiredId]
    let seen = read()
    return useAppStore.subscribe(() => {
      const item = read()
      if (!item || item === seen) return
      const hasChanged =
        seen !== undefined && !isSameData([seen.payload, seen.streams], [item.payload, item.streams])
      seen = item
      if (hasChanged) useTodoDockStore.getState().retire(threadId)
    })
  }, [threadId, retiredId])
}
