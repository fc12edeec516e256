import { findExperimentByWorktree } from '../automation/useExperimentsStore.ts'
import { locationAtPath } from '../contracts/records/projects/location.ts'
import type { Project } from '../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../contracts/settings/sharedSettingsStore.ts'
import { askToConfirm } from '../frame/controls/askToConfirm.ts'
import { t } from '../frame/text/t.ts'
import { showFailure } from '../frame/toast/showFailure.ts'
import { useAppStore } from '../state/app/store.ts'
import { archiveThreadsCommand } from '../threads/actions/removal/removeThreadsCommand.ts'
import { deleteWorktreeGroup } from '../threads/actions/worktrees/deleteWorktreeGroup.ts'
import { worktreeBranchForPath } from '../threads/actions/worktrees/worktreeBranchForPath.ts'

/** What a review needs to show a worktree, and to remove it. The review is closed before the worktree goes. */
export function worktreeReviewProps(project: Project, worktreePath: string, close: () => void) {
  // Another machine may have a worktree of the same path.
  const threads = () =>
    useAppStore
      .getState()
      .threads.filter((thread) => thread.projectId === project.id && thread.worktreePath === worktreePath)

  function deleteWorktree(): void {
    const threadIds = threads().map(({ id }) => id)
    close()
    deleteWorktreeGroup(project.id, worktreePath, threadIds)
  }

  async function remove(): Promise<void> {
    if (useSharedSettingsStore.getState().threadRemoveAction === 'archive') {
      close()
      archiveThreadsCommand(threads())
      return
    }
    const body = t(
      "The worktree is deleted with its threads, and with all work in it that wasn't merged or pushed. This can't be undone.",
    )
    if (await askToConfirm({ title: t('Delete worktree'), body, confirmLabel: t('Delete') })) deleteWorktree()
  }

  return {
    locationOverride: locationAtPath(project.location, worktreePath),
    statusKey: worktreePath,
    worktreePath,
    worktreeBranch: worktreeBranchForPath(project.id, worktreePath),
    ...(!findExperimentByWorktree(project.id, worktreePath) && {
      onMergeAndRemove: deleteWorktree,
      onRemove: () => void remove().catch(showFailure),
    }),
  }
}
