import { useAppStore } from '../../state/app/store.ts'

const beginnings = new Map<string, number>()

const isBegun = (threadId: string) => useAppStore.getState().threadDraftContents[threadId] !== undefined

/** For each change of a thread's message, before it is stored. */
export function noteMessageChange(threadId: string): void {
  if (!isBegun(threadId)) beginnings.set(threadId, Date.now())
}

/** Also of a message that was there when the page was loaded, since nobody knows any more what it was written to. */
export function wasBegunBefore(threadId: string, time: number): boolean {
  return isBegun(threadId) && (beginnings.get(threadId) ?? 0) < time
}
