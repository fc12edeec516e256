import { useAppStore } from '../../state/app/store.ts'

/**
 * Calls back when the thread's newest item of now leaves the store: the thread was cleared or replaced, and whatever
 * was being read for it has nothing to join any more.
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
