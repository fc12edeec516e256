import { useEffect } from 'react'
import { create } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { FollowUpQueue } from '../../contracts/records/threads/runtimeEvent.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { quiet } from '../app/quiet.ts'
import { setOrDrop } from '../app/recordKeys.ts'

/*
 * The prompts that wait at the host until their thread's agent is free. The host reports every change, and a
 * thread's pane reads the thread's queue once when the pane appears.
 */

type FollowUpQueueState = {
  byThread: Record<string, { queue: FollowUpQueue }>
  setQueue: (threadId: string, queue: FollowUpQueue | null) => void
}

/**
 * How often each thread's queue was set. If this changes while a queue is being read from a host, the result
 * of the read is outdated.
 */
const changes = new Map<string, number>()

export const useFollowUpQueueStore = create<FollowUpQueueState>()(
  quiet((set) => ({
    byThread: {},
    setQueue: (threadId, queue) => {
      changes.set(threadId, changeCount(threadId) + 1)
      set(({ byThread }) => ({ byThread: setOrDrop(byThread, threadId, queue && { queue }) }))
    },
  })),
)

/**
 * A version of a thread's queue of prompts. Take one before reading the queue from a host, to find out
 * afterwards whether the answer is outdated.
 */
export type FollowUpQueueGuard = number

export function takeFollowUpQueueGuard(threadId: string): FollowUpQueueGuard {
  return changeCount(threadId)
}

/**
 * Whether a queue that was read from the host is up to date. Otherwise, an event has brought a newer one
 * during the read, and the result of the read must be dropped.
 */
export function isFollowUpQueueGuardCurrent(threadId: string, guard: FollowUpQueueGuard): boolean {
  return changeCount(threadId) === guard
}

const steerReports = new Map<string, number>()

/**
 * Counts the host's reports about the message that the thread's working agent will receive next. If the count
 * changes while a thread is being read from the host, what was read about that message is outdated.
 */
export const steerReportCount = (threadId: string): number => steerReports.get(threadId) ?? 0

export function noteSteerReport(threadId: string): void {
  steerReports.set(threadId, steerReportCount(threadId) + 1)
}

export function useThreadFollowUpQueue(threadId: string, enabled = true): FollowUpQueue | null | undefined {
  const queue = useFollowUpQueueStore((state) => state.byThread[threadId]?.queue ?? null)
  useEffect(() => {
    if (!enabled) return
    let isActive = true
    // Ignore a failure, because the host reports later changes of the queue by itself, and the next pane that
    // shows the thread reads the queue again.
    ignoreFailure(fetchFollowUpQueue(threadId, () => isActive))
    return () => {
      isActive = false
    }
  }, [threadId, enabled])
  return enabled ? queue : undefined
}

/**
 * Reads the queue from the host. Drops the result if it is no longer wanted, or if an event has brought a
 * newer queue.
 */
export async function fetchFollowUpQueue(threadId: string, isWanted: () => boolean): Promise<void> {
  const getQueue = readBridge()?.getThreadFollowUpQueue
  if (!getQueue) return
  const guard = takeFollowUpQueueGuard(threadId)
  const queue = await getQueue({ threadId })
  if (isWanted() && isFollowUpQueueGuardCurrent(threadId, guard)) {
    useFollowUpQueueStore.getState().setQueue(threadId, queue)
  }
}

function changeCount(threadId: string): number {
  return changes.get(threadId) ?? 0
}
