/*
 * Keeps the state of the background tasks panel and decides whether a thread's tasks are shown.
 * Dismissing stores a key made from the current task list, and the tasks stay hidden while the
 * list still gives that key. Nothing has to be reset when another task starts, because the key
 * then no longer matches. Only the collapsed flag, which applies to all threads, is saved.
 */
import { create } from 'zustand'
import type { BackgroundTask } from '../../contracts/records/threads/runtimeEvent.ts'
import { quiet } from '../app/quiet.ts'
import { dropKey, setKey } from '../app/recordKeys.ts'
import { useAppStore } from '../app/store.ts'
import { createAppStoreStorage } from '../persistence/createAppStoreStorage.ts'
import { persisted } from '../persistence/persisted.ts'
import { reportPersistenceFailure } from '../persistence/reportPersistenceFailure.ts'

type SavedDock = { collapsed: boolean }

type BackgroundTasksDockStore = SavedDock & {
  /** Maps a thread id to the key of the task list that the user dismissed. */
  dismissedTasksKeyByThread: Record<string, string>
  setCollapsed: (collapsed: boolean) => void
  dismiss: (threadId: string, tasks: readonly BackgroundTask[]) => void
  show: (threadId: string) => void
}

/**
 * Two fixed records, so that an unchanged flag gives the storage the same object again after each
 * update.
 */
const saved: Record<'open' | 'collapsed', SavedDock> = {
  open: { collapsed: false },
  collapsed: { collapsed: true },
}

export const useBackgroundTasksDockStore = create<BackgroundTasksDockStore>()(
  persisted(
    quiet((set) => ({
      collapsed: false,
      dismissedTasksKeyByThread: {},
      setCollapsed: (collapsed) => set({ collapsed }),
      // Keeps one key for each thread, so a later dismissal replaces the earlier one.
      dismiss: (threadId, tasks) =>
        set((state) => ({
          dismissedTasksKeyByThread: setKey(state.dismissedTasksKeyByThread, threadId, taskListKey(tasks)),
        })),
      show: (threadId) =>
        set((state) => ({
          dismissedTasksKeyByThread: dropKey(state.dismissedTasksKeyByThread, threadId),
        })),
    })),
    {
      name: 'quorvane-thread-background-tasks-dock-v1',
      version: 1,
      storage: createAppStoreStorage<SavedDock>(),
      // Dismissals are left out of the record, so they don't outlast the running window.
      partialize: ({ collapsed }) => (collapsed ? saved.collapsed : saved.open),
      // Collapsed wins if either the stored record or the current state says so. A missing record,
      // or a value other than true, leaves the current state as it is.
      merge: (record, current) => ({
        ...current,
        collapsed: (record as SavedDock | undefined)?.collapsed === true || current.collapsed,
      }),
      reportReadFailure: reportPersistenceFailure,
    },
  ),
)

/**
 * Keys are looked up by the array itself, so a task list must be replaced, not edited, when it
 * changes.
 */
const keys = new WeakMap<readonly BackgroundTask[], string>()

/** Returns a key that changes when a task starts, ends or is replaced. */
export function taskListKey(tasks: readonly BackgroundTask[]): string {
  let key = keys.get(tasks)
  if (key === undefined) {
    // The fields must stay the same while a task runs. With progress in the key, a dismissed list
    // would return at each step. A task `1` of kind `command`, described as `build`, gives
    // `[["1","command","build",null]]`. The order of the tasks counts too.
    key = JSON.stringify(
      tasks.map(({ taskId, kind, description, startedAt }) => [taskId, kind, description, startedAt ?? null]),
    )
    keys.set(tasks, key)
  }
  return key
}

/**
 * A new empty array on each call would look like a change to the store's subscribers.
 */
const noTasks: BackgroundTask[] = []

export function useThreadBackgroundTasks(threadId: string): BackgroundTask[] {
  return useAppStore((state) => state.runtimeBackgroundTasksByThread[threadId] ?? noTasks)
}

/** Returns the thread's background tasks, or none if the user has dismissed this list of tasks. */
export function useVisibleBackgroundTasks(threadId: string): BackgroundTask[] {
  const tasks = useThreadBackgroundTasks(threadId)
  const dismissedKey = useBackgroundTasksDockStore((state) => state.dismissedTasksKeyByThread[threadId])
  return hasVisibleTasks(tasks, dismissedKey) ? tasks : noTasks
}

/**
 * An empty list is never visible, whatever was dismissed. Without a dismissal the key is
 * undefined, which no task list's key equals, so the tasks show.
 */
export function hasVisibleTasks(
  tasks: readonly BackgroundTask[] | undefined,
  dismissedKey: string | undefined,
): boolean {
  return tasks !== undefined && tasks.length > 0 && taskListKey(tasks) !== dismissedKey
}
