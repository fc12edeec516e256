import { locationAtPath } from '../../../contracts/records/projects/location.ts'
import { seenNow } from '../../../runtime/connections/seenNow.ts'
import { pathBaseName } from '../../../runtime/values/fileTypes.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { findExperimentByCandidateThread } from '../../../state/app/useExperimentsStore.ts'
import { deleteWorktreeGroup } from '../worktrees/deleteWorktreeGroup.ts'
import { worktreeBranchForPath } from '../worktrees/worktreeBranchForPath.ts'
import { confirmLosses, type LossSearch, searchForLosses } from '../worktrees/worktreeLosses.tsx'
import { confirmsThreadDeletes } from './deletePreference.ts'
import { deleteThreadCommand } from './deleteThreadCommand.ts'
import { useDeleteDialogStore } from './useDeleteDialogStore.ts'
import { isOnlyThreadOnWorktree, withSideChats } from './worktreeGroups.ts'

/**
 * Deletes a thread. Also deletes its worktree, unless another thread uses it. `lossSearch` is the search for
 * uncommitted work that the confirmation dialog has started. If the user hasn't seen its result there, asks
 * about it.
 */
export function deleteThreadWithWorktree(
  threadId: string,
  worktreePath?: string,
  projectId?: string,
  lossSearch?: LossSearch,
): void {
  if (findExperimentByCandidateThread(threadId)) return
  const seen = seenNow()
  const catalog = useAppStore.getState()
  const thread = catalog.threads.find(({ id }) => id === threadId)
  if (!thread) return
  const deleteAlone = () => deleteThreadCommand(thread, seen)
  if (worktreePath && projectId && isOnlyThreadOnWorktree(catalog, threadId, worktreePath)) {
    deleteWorktreeGroup(projectId, worktreePath, withSideChats([thread], catalog.threads), seen, {
      onGroupChanged: deleteAlone,
      ...(lossSearch && { agreesToLoss: () => confirmLosses(lossSearch) }),
    })
  } else deleteAlone()
}

/**
 * Asks the user before deleting a thread, unless they have disabled that. They are always asked
 * about uncommitted files.
 */
export function requestThreadDeletion(
  threadId: string,
  worktreePath?: string,
  projectId?: string,
  opener: { anchorPosition?: { x: number; y: number }; returnFocusElement?: HTMLElement | null } = {},
): void {
  if (findExperimentByCandidateThread(threadId)) return
  if (!confirmsThreadDeletes()) return deleteThreadWithWorktree(threadId, worktreePath, projectId)
  const catalog = useAppStore.getState()
  const thread = catalog.threads.find(({ id }) => id === threadId)
  const project = catalog.projects.find(({ id }) => id === projectId)
  const takesWorktree = worktreePath && project && isOnlyThreadOnWorktree(catalog, threadId, worktreePath)
  useDeleteDialogStore.getState().setDialog({
    kind: 'single-thread',
    threadId,
    projectId,
    ...(takesWorktree && {
      worktreePath,
      lossSearch: searchForLosses([locationAtPath(project.location, worktreePath)]),
      worktreeBranch:
        worktreeBranchForPath(project.id, worktreePath) ||
        thread?.worktreeBranch ||
        pathBaseName(worktreePath) ||
        worktreePath,
    }),
    anchorPosition: opener.anchorPosition ?? { x: window.innerWidth / 2, y: window.innerHeight / 2 },
    returnFocusElement: opener.returnFocusElement,
  })
}
