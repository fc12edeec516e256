import { create } from 'zustand'

/*
 * A thread is locked while it is being moved to a new worktree, so that it can't be messaged, forked or moved
 * to another worktree until that is done.
 */

const useLocks = create<{ threadIds: readonly string[] }>()(() => ({ threadIds: [] }))

export const isThreadLocked = (threadId: string): boolean => useLocks.getState().threadIds.includes(threadId)

export const useIsThreadLocked = (threadId: string): boolean =>
  useLocks(({ threadIds }) => threadIds.includes(threadId))

export async function withThreadLock<Result>(threadId: string, work: () => Promise<Result>): Promise<Result> {
  useLocks.setState(({ threadIds }) => ({ threadIds: [...threadIds, threadId] }))
  try {
    return await work()
  } finally {
    useLocks.setState(({ threadIds }) => ({ threadIds: threadIds.toSpliced(threadIds.indexOf(threadId), 1) }))
  }
}
