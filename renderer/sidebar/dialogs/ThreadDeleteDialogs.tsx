/*
 * Shows whichever deletion dialog the shared store holds, and nothing while it holds none. A
 * request of kind `branch-unmerged` leads to the dialog for force-deleting a branch, the others to
 * the confirmation for a thread. Both get the store's `closeDialog`, but use it at different
 * times: the thread's dialog closes before its deletion starts, while the branch's dialog stays
 * open until the deletion has succeeded or the user closes it.
 */
import { ConfirmDialog } from '../../frame/controls/ConfirmDialog.tsx'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { rich } from '../../frame/text/rich.ts'
import { t } from '../../frame/text/t.ts'
import { runKeyedAction, usePendingActionsStore } from '../../remote/keyedActions.ts'
import { deleteThreadWithWorktree } from '../../threads/actions/removal/deleteThreadWithWorktree.ts'
import {
  type DeleteDialog,
  useDeleteDialogStore,
} from '../../threads/actions/removal/useDeleteDialogStore.ts'
import { forceDeleteBranch } from '../../threads/actions/worktrees/removeProjectWorktree.ts'
import { ThreadDeleteConfirmation } from './ThreadDeleteConfirmation.tsx'

export function ThreadDeleteDialogs() {
  const { dialog, closeDialog } = useDeleteDialogStore()
  if (!dialog) return null
  if (dialog.kind === 'branch-unmerged') return <ForceDeleteBranchDialog {...dialog} onClose={closeDialog} />
  return (
    <ThreadDeleteConfirmation
      key={dialog.threadId}
      anchorPosition={dialog.anchorPosition}
      worktreeBranch={dialog.worktreeBranch}
      lossSearch={dialog.lossSearch}
      returnFocusElement={dialog.returnFocusElement}
      onClose={closeDialog}
      onDelete={() => {
        // Closing first is fine for the next call, because `dialog` is the value captured by this
        // render and keeps its fields after the store has changed.
        closeDialog()
        deleteThreadWithWorktree(dialog.threadId, dialog.worktreePath, dialog.projectId, dialog.lossSearch)
      }}
    />
  )
}

type ForceDeleteProps = Extract<DeleteDialog, { kind: 'branch-unmerged' }> & { onClose: () => void }

function ForceDeleteBranchDialog({ projectId, worktreeBranch, error, onClose }: ForceDeleteProps) {
  // The key names both the project and the branch, so equal branch names in two projects don't
  // share a pending state. Project `p1` with branch `fix` gives `branch:remove:p1:fix`.
  const key = `branch:remove:${projectId}:${worktreeBranch}`
  const isPending = usePendingActionsStore(({ pending }) => key in pending)
  function handleConfirm(): void {
    // The dialog closes only on a truthy result. After a falsy result or a rejection it stays
    // open, and a rejection is also shown as a failure.
    runKeyedAction(key, () => forceDeleteBranch(projectId, worktreeBranch)).then(
      (isDeleted) => isDeleted && onClose(),
      showFailure,
    )
  }
  return (
    <ConfirmDialog
      isOpen
      title={t('Delete the unmerged branch?')}
      body={
        <div className="flex flex-col gap-2 wrap-anywhere">
          <p>
            {rich("{branch} has commits that aren't merged anywhere.", {
              branch: <strong className="font-medium text-foreground">{worktreeBranch}</strong>,
            })}
          </p>
          <p className="font-mono text-xs whitespace-pre-wrap">{error}</p>
          <p>{t('A copy of them is kept for 30 days.')}</p>
        </div>
      }
      confirmLabel={t('Delete branch')}
      cancelLabel={t('Keep branch')}
      isPending={isPending}
      onConfirm={handleConfirm}
      onClose={onClose}
    />
  )
}
