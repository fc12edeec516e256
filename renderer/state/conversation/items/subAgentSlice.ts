import type { Slice } from '../../app/slice.ts'
import { setKey } from '../../app/recordKeys.ts'

/** At most one request per thread to show a sub-agent's run; null once the thread's view has taken it. */
export type SubAgentSlice = {
  /** Thread id to the item that started the sub-agent. */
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
