import * as z from 'zod'
import { create } from 'zustand'
import type { MessageContentPart } from '../../contracts/records/threads/promptSegment.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { dropKey } from '../../state/app/recordKeys.ts'
import { keepTyped } from '../../state/persistence/keepInSession.ts'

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

// No conversation has them any more, and the user may have gone to another thread before the host was done.
keepTyped(
  useDraftRestoreStore,
  'quorvane-reverted-messages',
  z.object({ byThread: z.record(z.string(), z.array(z.custom<MessageContentPart>(isRecord))) }),
)
