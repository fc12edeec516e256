import { create } from 'zustand'
import type { MessageContentPart } from '../../contracts/records/threads/promptSegment.ts'
import { dropKey } from '../../state/app/recordKeys.ts'

/** Messages that were taken back, until the composers of their threads pick them up. */
export const useDraftRestoreStore = create<{
  byThread: Record<string, readonly MessageContentPart[]>
  restore: (threadId: string, content: readonly MessageContentPart[]) => void
  take: (threadId: string) => readonly MessageContentPart[] | undefined
}>()((set, get) => ({
  byThread: {},
  restore: (threadId, content) => set({ byThread: { ...get().byThread, [threadId]: content } }),
  take(threadId) {
    const content = get().byThread[threadId]
    if (content) set({ byThread: dropKey(get().byThread, threadId) })
    return content
  },
}))
