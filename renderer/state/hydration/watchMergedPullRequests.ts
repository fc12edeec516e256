import type { PrSummary } from '../../contracts/records/git/pullRequest.ts'
import { isThreadAtWork, isTurnActiveStatus, type Thread } from '../../contracts/records/threads/thread.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { queuePrMergeBaseSync } from '../../git/actions/mergeBaseSync.ts'
import { useAppStore } from '../app/store.ts'
import { useThreadWindowsStore } from '../app/threadWindows.ts'
import { isEmptyDraft } from '../drafts/draftContent.ts'
import { branchPrKey, mainBranchPrKey, worktreeKey } from '../git/prKeys.ts'
import { useGitStatusStore } from '../git/useGitStatusStore.ts'
import { threadsById } from '../selectors/records.ts'
import { shownPanes } from '../view/viewPanes.ts'
import { reportHydrationFailure } from './reportHydrationFailure.ts'
import { useGitStateSnapshotStore } from './useGitStateSnapshotStore.ts'
import { markThreadDoneCommand } from '../../threads/actions/catalog/threadCommands.ts'

/**
 * When a pull request is merged, updates its base branch and marks the threads of its worktree as done. Skips
 * pull requests in `useGitStateSnapshotStore`, because a host that reports them there does both. Returns a
 * function that stops this.
 */
export function watchMergedPullRequests(): () => void {
  /**
   * Threads of merged pull requests that can't be marked as done yet, because the agent or the user is still
   * working in them.
   */
  const waiting = new Set<string>()

  const markDone = (threadId: string) => {
    const thread = useAppStore.getState().threads.find(({ id }) => id === threadId)
    if (thread && !thread.done && !thread.archived && isInUse(thread)) {
      waiting.add(threadId)
      return
    }
    waiting.delete(threadId)
    if (!thread || thread.done || thread.archived) return
    markThreadDoneCommand(threadId)
  }

  const stopGit = useGitStatusStore.subscribe(({ prData }, { prData: previous }) => {
    if (prData === previous) return
    for (const [prKey, summary] of Object.entries(prData)) {
      const before = previous[prKey]
      // A user who returns to a branch that was merged long ago is starting new work there, so only react to
      // new merges.
      if (summary?.state !== 'merged' || before?.number !== summary.number || before.state === 'merged')
        continue
      const { threads } = useAppStore.getState()
      const ofWorktree = threads.filter(
        ({ projectId: id, worktreePath }) => worktreePath && worktreeKey(id, worktreePath) === prKey,
      )
      const projectId = ofWorktree[0]?.projectId ?? projectOfPrKey(prKey)
      if (!projectId || isHeldByHost(projectId, summary)) continue
      queuePrMergeBaseSync(projectId, summary).catch(reportHydrationFailure)
      if (isAutoDoneOn()) for (const { id } of ofWorktree) markDone(id)
    }
  })
  const stopThreads = useAppStore.subscribe(({ threads, view }, before) => {
    if (threads === before.threads && view === before.view) return
    if (!isAutoDoneOn()) waiting.clear()
    for (const threadId of waiting) {
      const [was, is] = [before.threads, threads].map((rows) => threadsById(rows).get(threadId))
      // If the thread got a new task after the merge, it isn't done, so don't mark it.
      if (was && is && !isThreadAtWork(was) && isThreadAtWork(is)) waiting.delete(threadId)
      else markDone(threadId)
    }
  })
  return () => {
    stopGit()
    stopThreads()
    waiting.clear()
  }
}

/**
 * Whether the agent or the user is working in the thread. Marking it as done would close its pane or window,
 * and end its terminals.
 */
function isInUse({ id, status }: Thread): boolean {
  const { view, threadDraftContents } = useAppStore.getState()
  const draft = threadDraftContents[id]
  return (
    isTurnActiveStatus(status) ||
    (draft !== undefined && !isEmptyDraft(draft)) ||
    useThreadWindowsStore.getState().ownWindowThreadIds.has(id) ||
    (shownPanes(view).includes(id) && isUserWriting())
  )
}

/** Whether the focus is in a composer, an editor or a terminal. */
function isUserWriting(): boolean {
  const page = globalThis.document
  return page?.hasFocus() && page.activeElement?.matches('textarea, input, [contenteditable]') === true
}

function isAutoDoneOn(): boolean {
  return useSharedSettingsStore.getState().autoMarkDoneOnPrMerge
}

function projectOfPrKey(prKey: string): string | undefined {
  const { projects } = useAppStore.getState()
  return projects.find(({ id }) => prKey === mainBranchPrKey(id) || prKey.startsWith(branchPrKey(id, '')))?.id
}

function isHeldByHost(projectId: string, { number }: PrSummary): boolean {
  const { pullRequests } = useGitStateSnapshotStore.getState()
  return Object.values(pullRequests).some(({ ref }) => ref.prNumber === number && ref.projectId === projectId)
}
