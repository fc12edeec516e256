import { useAppStore } from '../../state/app/store.ts'

/**
 * Calls `onGone` when the thread's current newest item leaves the store. The thread was then cleared or
 * replaced, and pages being read for it have nothing to join.
 */
export function watchNewestItem(threadId: string, onGone: () => void): () => void {
  const newestId = useAppStore.getState().runtimeItemIdsByThread[threadId]?.at(-1)
  if (newestId === undefined) return () => undefined
  const stop = useAppStore.subscribe(
    (state) => state.runtimeItemIdsByThread[threadId],
    () => {
      if (useAppStore.getState().runtimeItemsByIdByThread[threadId]?.[newestId]) return
      stop()
      onGone()
    },
  )
  return stop
}
