import { useState } from 'react'
import type { ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import { ConfirmDialog } from '../../frame/controls/ConfirmDialog.tsx'
import { translateKnownMessage } from '../../frame/text/knownMessages.ts'
import { t } from '../../frame/text/t.ts'
import { showConflicts } from '../../git/actions/merges.ts'
import { patchPanel, withActionPhase } from '../../git/actions/runPanelAction.ts'
import { stillInStash, showStashOutcome } from '../../git/actions/stashNotices.ts'
import { rereadCheckouts, rereadGitStatus } from '../../git/rereadGitStatus.ts'
import { findReviewTarget } from '../../git/reviewTarget.ts'
import { type StashDialogRequest, useStashDialogStore } from '../../git/useStashDialogStore.ts'
import { useProject } from '../../state/selectors/records.ts'
import { isRefusedByHook, showGitError, toastMergeFailure } from '../../git/gitErrors.ts'
import { pullFromSource } from '../../git/gitSync.ts'

export function PullFromSourceStashDialog() {
  const { dialog, closeDialog } = useStashDialogStore()
  const project = useProject(dialog?.projectId)
  const [isBusy, setBusy] = useState(false)
  if (!dialog || !project) return null

  const confirm = () => {
    setBusy(true)
    void stashAndPull(dialog).then((isDone) => {
      setBusy(false)
      if (isDone) closeDialog()
    })
  }
  const values = { branch: dialog.sourceBranch }
  return (
    <ConfirmDialog
      isOpen
      status="warning"
      confirmVariant="primary"
      title={t('Pull from {branch}?', values)}
      body={t(
        'Your changes are in the way. They will be stashed while {branch} is merged, and then restored.',
        values,
      )}
      confirmLabel={t('Stash and pull')}
      isPending={isBusy}
      onConfirm={confirm}
      onClose={closeDialog}
    />
  )
}

/**
 * Returns false if the request failed, for example because git couldn't stash the changes. The user can then
 * try again.
 */
async function stashAndPull({ projectId, worktreePath, sourceBranch }: StashDialogRequest): Promise<boolean> {
  const target = findReviewTarget(projectId, worktreePath)
  if (!target) return true
  let isDone = false
  const pull = async () => {
    const { projectLocation: worktreeLocation } = target
    const result = await pullFromSource({ worktreeLocation, sourceBranch, preserveLocalChanges: true })
    isDone = true
    patchPanel(target, { pullStashCommit: (result.conflicting && result.stashCommit) || null })
    if (!result.merged) showOutcome(result)
    else showStashOutcome(result)
    // Read the git status again. One that was read during the merge may show changes as staged that no longer
    // are, and a commit would then find nothing.
    await rereadGitStatus(target)
    if (result.conflicting) showConflicts(target)
  }
  await withActionPhase(
    target,
    'pulling',
    ({ withFlag }) =>
      withFlag('isPullingFromSource', pull).catch((error: unknown) => {
        // If a commit hook has refused the merge, the dialog closes, too. Only the merge's commit is missing,
        // and the local changes are restored, so pulling again wouldn't help.
        isDone ||= isRefusedByHook(error)
        showGitError(error)
      }),
    { waits: true },
  )
  void rereadCheckouts(target)
  return isDone
}

function showOutcome(result: ProcedureResult<'gitPullFromSource'>): void {
  const { conflicting, error, conflictFiles = [], stashCommit, stashPreserved } = result
  const title =
    (error && translateKnownMessage(error)) ||
    (conflicting ? t('git.merge.conflicts') : t('git.pull.failed', { detail: t('git.merge.failed') }))
  const lines = [
    conflictFiles.length > 0 && t('Conflicts:\n{files}', { files: conflictFiles.join('\n') }),
    stashCommit ? t('git.pull.reapplyAfterMerge') : stashPreserved && stillInStash(result),
  ]
  toastMergeFailure(title, lines.filter(Boolean).join('\n'))
}
