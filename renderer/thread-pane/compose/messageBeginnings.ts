import { useAppStore } from '../../state/app/store.ts'

const beginnings = new Map<string, number>()

const isBegun = (threadId: string) => useAppStore.getState().threadDraftContents[threadId] !== undefined

/** Call for each change of a thread's draft, before it is stored. */
export function noteMessageChange(threadId: string): void {
  if (!isBegun(threadId)) beginnings.set(threadId, Date.now())
}

/**
 * Whether the draft was begun before this time. Also true for a draft that existed when the page was loaded,
 * because it is unknown when that was begun.
 */
export function wasBegunBefore(threadId: string, time: number): boolean {
  return isBegun(threadId) && (beginnings.get(threadId) ?? 0) < time
}
