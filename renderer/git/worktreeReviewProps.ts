import { findExperimentByWorktree } from '../state/app/useExperimentsStore.ts'
import { locationAtPath } from '../contracts/records/projects/location.ts'
import type { Project } from '../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../contracts/settings/sharedSettingsStore.ts'
import { showFailure } from '../frame/toast/showFailure.ts'
import type { Seen } from '../runtime/connections/seenNow.ts'
import { pathBaseName } from '../runtime/values/fileTypes.ts'
import { useAppStore } from '../state/app/store.ts'
import { notifyArchivedThreads } from '../threads/actions/catalog/notifyArchivedThreads.ts'
import { archiveThreadsCommand } from '../threads/actions/removal/removeThreadsCommand.ts'
import { threadsInWorktree } from '../threads/actions/removal/worktreeGroups.ts'
import {
  deleteWorktreeIfAgreed,
  deleteWorktreeWithThreads,
} from '../threads/actions/worktrees/deleteWorktreeWithThreads.ts'
import { worktreeBranchForPath } from '../threads/actions/worktrees/worktreeBranchForPath.ts'

/**
 * Returns the props for git review of a worktree. They include functions that remove the worktree, and call
 * `close` to close git review.
 */
export function worktreeReviewProps(project: Project, worktreePath: string, close: () => void) {
  const worktreeBranch = worktreeBranchForPath(project.id, worktreePath)
  const location = locationAtPath(project.location, worktreePath)

  async function remove(): Promise<void> {
    const threads = threadsInWorktree(useAppStore.getState().threads, project.id, worktreePath)
    if (useSharedSettingsStore.getState().threadRemoveAction === 'archive') {
      const open = threads.filter(({ archived }) => !archived)
      archiveThreadsCommand(open, () => {
        notifyArchivedThreads(open.map(({ id }) => id))
        close()
      })
      return
    }
    const name = worktreeBranch ?? pathBaseName(worktreePath)
    await deleteWorktreeIfAgreed(project, worktreePath, { name, threads, beforeDeletion: close })
  }

  return {
    locationOverride: location,
    statusKey: worktreePath,
    worktreePath,
    worktreeBranch,
    ...(!findExperimentByWorktree(project.id, worktreePath) && {
      onMergeAndRemove: (seen: Seen) => void deleteWorktreeWithThreads(project.id, worktreePath, seen, close),
      onRemove: () => void remove().catch(showFailure),
    }),
  }
}
