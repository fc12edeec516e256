import { create } from 'zustand'
import { quiet } from '../app/quiet.ts'
import { setKey } from '../app/recordKeys.ts'
import { createAppStoreStorage } from '../persistence/createAppStoreStorage.ts'
import { persisted } from '../persistence/persisted.ts'
import { reportPersistenceFailure } from '../persistence/reportPersistenceFailure.ts'

type TodoDock = {
  collapsed: boolean
  /** Id of the plan that the user has removed from the thread's plan panel. */
  retiredSourceItemId?: string
}

export type SavedTodoDocks = {
  /** Whether the plan is collapsed in threads where the user hasn't expanded or collapsed it yet. */
  defaultCollapsed: boolean
  byThreadId: Record<string, TodoDock>
}

type TodoDockStore = SavedTodoDocks & {
  setCollapsed: (threadId: string, collapsed: boolean) => void
  /** Hides a thread's plan, which is shown in a small panel. Without an id, shows the hidden plan again. */
  retire: (threadId: string, sourceItemId?: string) => void
}

export const useTodoDockStore = create<TodoDockStore>()(
  persisted(
    quiet((set) => {
      const update = (threadId: string, change: (dock: TodoDock) => TodoDock) =>
        set(({ byThreadId, defaultCollapsed }) => {
          const dock = byThreadId[threadId] ?? { collapsed: defaultCollapsed }
          const next = change(dock)
          if (next === dock) return {}
          tellOtherWindows({ [threadId]: next })
          return { byThreadId: setKey(byThreadId, threadId, next) }
        })
      return {
        defaultCollapsed: false,
        byThreadId: {},
        setCollapsed: (threadId, collapsed) =>
          update(threadId, (dock) => (dock.collapsed === collapsed ? dock : { ...dock, collapsed })),
        retire: (threadId, sourceItemId) =>
          update(threadId, (dock) => {
            if (dock.retiredSourceItemId === sourceItemId) return dock
            return { collapsed: dock.collapsed, ...(sourceItemId && { retiredSourceItemId: sourceItemId }) }
          }),
      }
    }),
    {
      name: 'quorvane-thread-todo-dock-v1',
      version: 3,
      storage: createAppStoreStorage<SavedTodoDocks>(),
      partialize: selectSaved(),
      migrate: migrateTodoDocks,
      merge: (saved, current) => {
        const { defaultCollapsed, byThreadId } = migrateTodoDocks(saved, 3)
        return { ...current, defaultCollapsed, byThreadId: { ...byThreadId, ...current.byThreadId } }
      },
      reportReadFailure: reportPersistenceFailure,
    },
  ),
)

/*
 * Each window stores the plan panels of all threads as one record. So the windows send each other their
 * changes, because a window would otherwise undo those of the others with its next write.
 */

const channel =
  typeof window === 'undefined' ? undefined : new BroadcastChannel('quorvane-thread-todo-dock-v1')

channel?.addEventListener('message', ({ data }: MessageEvent<unknown>) => {
  const changed = migrateTodoDocks({ byThreadId: data }, 3).byThreadId
  useTodoDockStore.setState(({ byThreadId }) => ({ byThreadId: { ...byThreadId, ...changed } }))
})

function tellOtherWindows(changed: Record<string, TodoDock>): void {
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has none
  channel?.postMessage(changed)
}

/**
 * Converts the stored state of the plan panels from any earlier version. The first version had a single flag
 * for all threads.
 */
export function migrateTodoDocks(saved: unknown, version: number): SavedTodoDocks {
  const { collapsed, defaultCollapsed, byThreadId } = (saved ?? {}) as Record<string, unknown>
  if (version < 2) return { defaultCollapsed: collapsed === true, byThreadId: {} }
  const entries = Object.entries((byThreadId ?? {}) as Record<string, Partial<TodoDock> | null>)
  return {
    defaultCollapsed: defaultCollapsed === true,
    byThreadId: Object.fromEntries(
      entries.flatMap(([threadId, dock]) => {
        if (typeof dock !== 'object' || dock === null) return []
        const { retiredSourceItemId: retired } = dock
        const entry: TodoDock = {
          collapsed: dock.collapsed === true,
          ...(typeof retired === 'string' && { retiredSourceItemId: retired }),
        }
        return [[threadId, entry]]
      }),
    ),
  }
}

/**
 * Returns a selector for the record to store. While nothing has changed, it returns the same object, which
 * isn't written again.
 */
function selectSaved(): (state: TodoDockStore) => SavedTodoDocks {
  let last: SavedTodoDocks = { defaultCollapsed: false, byThreadId: {} }
  return ({ defaultCollapsed, byThreadId }) => {
    const isSame = last.defaultCollapsed === defaultCollapsed && last.byThreadId === byThreadId
    return isSame ? last : (last = { defaultCollapsed, byThreadId })
  }
}
