import { create } from 'zustand'
import type { RuntimeItem } from '../conversation/items/types.ts'
import { quiet } from '../app/quiet.ts'
import { dropKey, setKey } from '../app/recordKeys.ts'
import { goalFingerprint } from './threadGoal.ts'

/*
 * The goals and sub-agents that were dismissed from each thread's docks, which are small panels. A goal
 * reappears when it changes, and all of them reappear after a reload.
 */

/** The goal as it was when the user dismissed it. */
export type DismissedGoal = { sourceItemId: string; fingerprint: string }

export const useGoalDockDismissStore = create<{
  dismissedByThread: Record<string, DismissedGoal>
  dismiss: (threadId: string, goalItem: RuntimeItem) => void
}>()(
  quiet((set) => ({
    dismissedByThread: {},
    dismiss: (threadId, goalItem) => {
      const dismissed = { sourceItemId: goalItem.id, fingerprint: goalFingerprint(goalItem) }
      set((state) => ({ dismissedByThread: setKey(state.dismissedByThread, threadId, dismissed) }))
    },
  })),
)

export const useSubAgentDockDismissStore = create<{
  dismissedByThread: Record<string, ReadonlySet<string>>
  dismiss: (threadId: string, itemId: string) => void
  dismissMany: (threadId: string, itemIds: readonly string[]) => void
  reset: (threadId: string) => void
}>()(
  quiet((set, get) => ({
    dismissedByThread: {},
    dismiss: (threadId, itemId) => get().dismissMany(threadId, [itemId]),
    dismissMany: (threadId, itemIds) =>
      set(({ dismissedByThread }) => {
        const dismissed = dismissedByThread[threadId]
        if (itemIds.every((id) => dismissed?.has(id))) return {}
        const next = new Set([...(dismissed ?? []), ...itemIds])
        return { dismissedByThread: setKey(dismissedByThread, threadId, next) }
      }),
    reset: (threadId) => set((state) => ({ dismissedByThread: dropKey(state.dismissedByThread, threadId) })),
  })),
)
