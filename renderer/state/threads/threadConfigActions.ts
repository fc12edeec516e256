import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { threadConfigsEqual } from '../../contracts/records/threads/threadConfigEquality.ts'
import { setKey, setOrDrop } from '../app/recordKeys.ts'
import { type Slice, unchanged } from '../app/slice.ts'
import {
  applyPendingThreadConfig,
  settleThreadConfigSubmission,
  submitPendingThreadConfig,
  trackPendingThreadConfig,
  type ThreadConfigSubmission,
} from './pendingConfig.ts'
import { storedThreadConfig } from './storedThreadConfig.ts'

export type ThreadConfigActions = {
  updateThreadConfig: (threadId: string, config: ThreadConfig) => void
  /** Call with the configuration being sent, and settle the answer with `finishThreadConfigSubmission`. */
  markThreadConfigSubmitted: (threadId: string, config: ThreadConfig) => ThreadConfigSubmission | null
  /** An uncertain failure is no definite one: the host may have taken the configuration. */
  finishThreadConfigSubmission: (
    threadId: string,
    submission: ThreadConfigSubmission | null,
    failedDefinitely: boolean,
  ) => void
}

export const createThreadConfigActions: Slice<ThreadConfigActions> = (set, get) => ({
  updateThreadConfig: (threadId, config) => {
    set((state) => {
      const thread = state.threads.find(({ id }) => id === threadId)
      if (!thread) return unchanged
      const stored = storedThreadConfig(thread, config)
      if (threadConfigsEqual(thread.config, stored)) return unchanged
      const entries = state.pendingThreadConfigByThreadId
      const entry = trackPendingThreadConfig(thread, stored, entries[threadId])
      return {
        threads: state.threads.map((held) => (held === thread ? { ...thread, config: stored } : held)),
        pendingThreadConfigByThreadId: setOrDrop(entries, threadId, entry),
      }
    })
  },

  markThreadConfigSubmitted: (threadId, config) => {
    const entries = get().pendingThreadConfigByThreadId
    const held = entries[threadId]
    if (!held) return null
    const { entry, submission } = submitPendingThreadConfig(held, config)
    set({ pendingThreadConfigByThreadId: setKey(entries, threadId, entry) })
    return submission
  },

  finishThreadConfigSubmission: (threadId, submission, failedDefinitely) => {
    set((state) => {
      const thread = state.threads.find(({ id }) => id === threadId)
      const held = state.pendingThreadConfigByThreadId[threadId]
      if (!submission || !thread || !held) return unchanged
      const entry = settleThreadConfigSubmission(thread, held, submission, failedDefinitely)
      if (entry === held) return unchanged
      const overlaid = failedDefinitely ? applyPendingThreadConfig(thread, entry) : thread
      return {
        pendingThreadConfigByThreadId: setOrDrop(state.pendingThreadConfigByThreadId, threadId, entry),
        threads:
          overlaid === thread
            ? state.threads
            : state.threads.map((each) => (each === thread ? overlaid : each)),
      }
    })
  },
})
