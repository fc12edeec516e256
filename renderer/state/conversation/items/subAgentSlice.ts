import type { Slice } from '../../app/slice.ts'
import { setKey } from '../../app/recordKeys.ts'

/**
 * Requests to show a sub-agent's run, at most one per thread. Null after the thread's view has handled it.
 */
export type SubAgentSlice = {
  /** Maps a thread id to the item that started the sub-agent whose run is to be shown. */
  openSubAgentByThread: Record<string, string | null>
  openSubAgent: (threadId: string, parentItemId: string) => void
  closeSubAgent: (threadId: string) => void
}

export const createSubAgentSlice: Slice<SubAgentSlice> = (set) => ({
  openSubAgentByThread: {},
  openSubAgent: (threadId, parentItemId) => {
    set(({ openSubAgentByThread: byThread }) => ({
      openSubAgentByThread: setKey(byThread, threadId, parentItemId),
    }))
  },
  closeSubAgent: (threadId) => {
    set(({ openSubAgentByThread: byThread }) => ({
      openSubAgentByThread: byThread[threadId] ? setKey(byThread, threadId, null) : byThread,
    }))
  },
})
