import { notBuiltSlice } from '../../state/app/slice.ts'

/** At most one request per thread to show a sub-agent's run; null once the thread's view has taken it. */
export type SubAgentSlice = {
  /** Thread id to the item that started the sub-agent. */
  openSubAgentByThread: Record<string, string | null>
  openSubAgent: (threadId: string, parentItemId: string) => void
  closeSubAgent: (threadId: string) => void
}

export const createSubAgentSlice = notBuiltSlice<SubAgentSlice>('sub-agent slice', () => ({
  openSubAgentByThread: {},
}))
