import { isTurnActiveStatus } from '../../contracts/records/threads/thread.ts'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { threadConfigsEqual } from '../../contracts/records/threads/threadConfigEquality.ts'
import { type Slice, unchanged } from '../app/slice.ts'
import {
  applyPendingThreadConfig,
  holdsModel,
  settleThreadConfigSubmission,
  submitPendingThreadConfig,
  trackPendingThreadConfig,
  type ThreadConfigSubmission,
  withoutPermissions,
  withReportedModel,
  withoutTakenPermissions,
} from './pendingConfig.ts'
import { withPending } from './pendingThread.ts'
import { storedThreadConfig } from './storedThreadConfig.ts'

export type ThreadConfigActions = {
  updateThreadConfig: (threadId: string, config: ThreadConfig) => void
  /** Call with the configuration being sent, and pass the result to `finishThreadConfigSubmission`. */
  markThreadConfigSubmitted: (threadId: string, config: ThreadConfig) => ThreadConfigSubmission | null
  /**
   * Call when the host has answered, or the request has failed. `failedDefinitely` is false if the host may
   * have taken the configuration despite the failure.
   */
  finishThreadConfigSubmission: (
    threadId: string,
    submission: ThreadConfigSubmission | null,
    failedDefinitely: boolean,
  ) => void
  /** Call when the host has accepted the permissions of this configuration. */
  noteThreadPermissionsTaken: (threadId: string, config: ThreadConfig) => void
  /**
   * Call when the host has refused the permissions chosen in this window, because another window has changed
   * them later.
   */
  dropPendingPermissions: (threadId: string) => void
  /**
   * Call when a message with the chosen model has been sent, even by another window. From then on, the model
   * that the host reports is shown.
   */
  dropPendingModel: (threadId: string) => void
}

export const createThreadConfigActions: Slice<ThreadConfigActions> = (set, get) => ({
  updateThreadConfig: (threadId, config) => {
    set((state) => {
      const thread = state.threads.find(({ id }) => id === threadId)
      if (!thread) return unchanged
      const stored = storedThreadConfig(thread, config)
      if (threadConfigsEqual(thread.config, stored)) return unchanged
      const pending = state.pendingByThreadId
      const entry = trackPendingThreadConfig(thread, stored, pending[threadId]?.config)
      return {
        threads: state.threads.map((held) => (held === thread ? { ...thread, config: stored } : held)),
        pendingByThreadId: withPending(pending, threadId, { config: entry }),
      }
    })
  },

  markThreadConfigSubmitted: (threadId, config) => {
    const pending = get().pendingByThreadId
    const held = pending[threadId]?.config
    if (!held) return null
    const { entry, submission } = submitPendingThreadConfig(held, config)
    set({ pendingByThreadId: withPending(pending, threadId, { config: entry }) })
    return submission
  },

  finishThreadConfigSubmission: (threadId, submission, failedDefinitely) => {
    set((state) => {
      const thread = state.threads.find(({ id }) => id === threadId)
      const held = state.pendingByThreadId[threadId]?.config
      if (!submission || !thread || !held) return unchanged
      const entry = settleThreadConfigSubmission(thread, held, submission, failedDefinitely)
      if (entry === held) return unchanged
      const overlaid = failedDefinitely ? applyPendingThreadConfig(thread, entry) : thread
      return {
        pendingByThreadId: withPending(state.pendingByThreadId, threadId, { config: entry }),
        threads:
          overlaid === thread
            ? state.threads
            : state.threads.map((each) => (each === thread ? overlaid : each)),
      }
    })
  },

  noteThreadPermissionsTaken: (threadId, config) => {
    set(({ threads, pendingByThreadId: pending }) => {
      const thread = threads.find(({ id }) => id === threadId)
      const held = pending[threadId]?.config
      if (!thread || !held) return unchanged
      const isWorking = isTurnActiveStatus(thread.status)
      const left = withoutTakenPermissions(held, config, { isWorking })
      return { pendingByThreadId: withPending(pending, threadId, { config: left }) }
    })
  },

  dropPendingPermissions: (threadId) => {
    set(({ pendingByThreadId: pending }) => {
      const held = pending[threadId]?.config
      if (!held) return unchanged
      return { pendingByThreadId: withPending(pending, threadId, { config: withoutPermissions(held) }) }
    })
  },

  dropPendingModel: (threadId) => {
    set(({ threads, pendingByThreadId: pending, lastRuntimeConfigByThreadId: reported }) => {
      const thread = threads.find(({ id }) => id === threadId)
      const [held, told] = [pending[threadId]?.config, reported[threadId]]
      if (!thread || !held || !holdsModel(held) || !told) return unchanged
      const next = withReportedModel(thread, held, told)
      return {
        threads: threads.map((each) => (each === thread ? next.thread : each)),
        pendingByThreadId: withPending(pending, threadId, { config: next.entry }),
      }
    })
  },
})
