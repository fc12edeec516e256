import { useAppStore } from '../../state/app/store.ts'

const beginnings = new Map<string, number>()

const isBegun = (threadId: string) => useAppStore.getState().threadDraftContents[threadId] !== undefined

/**
 * Records when the user begins to write a message. Call for each change of the draft, before the change is
 * stored.
 */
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
