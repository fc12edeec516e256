import { useState } from 'react'
import type { ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import { locationAtPath } from '../../contracts/records/projects/location.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { ConfirmDialog } from '../../frame/controls/ConfirmDialog.tsx'
import { translateKnownMessage } from '../../frame/text/knownMessages.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { warnOfStash } from '../../git/actions/merges.ts'
import { gitReviewPanelKey, useGitReviewActionStore } from '../../git/useGitReviewActionStore.ts'
import { type StashDialogRequest, useStashDialogStore } from '../../git/useStashDialogStore.ts'
import { useProject } from '../../state/selectors/records.ts'
import { showGitError } from '../../threads/actions/git/gitErrors.ts'
import { pullFromSource, refreshWorktreeGitStatus } from '../../threads/actions/git/gitSync.ts'
import { showConflicts } from './sourceBranchActions.ts'

export function PullFromSourceStashDialog() {
  const { dialog, closeDialog } = useStashDialogStore()
  const project = useProject(dialog?.projectId)
  const [isBusy, setBusy] = useState(false)
  if (!dialog || !project) return null

  const confirm = () => {
    setBusy(true)
    stashAndPull(project, dialog)
      .then(closeDialog, showGitError)
      .finally(() => setBusy(false))
  }
  const values = { branch: dialog.sourceBranch }
  return (
    <ConfirmDialog
      isOpen
      status="warning"
      confirmVariant="primary"
      title={t('Pull from {branch}?', values)}
      body={t(
        'Your changes are in the way. They are set aside while {branch} is merged, and then put back.',
        values,
      )}
      confirmLabel={t('Stash and pull')}
      isPending={isBusy}
      onConfirm={confirm}
      onClose={closeDialog}
    />
  )
}

async function stashAndPull(
  project: Project,
  { worktreePath, sourceBranch, onComplete }: StashDialogRequest,
) {
  const worktreeLocation = locationAtPath(project.location, worktreePath)
  const result = await pullFromSource({ worktreeLocation, sourceBranch, preserveLocalChanges: true })
  const key = gitReviewPanelKey(project.id, worktreePath)
  // What was read meanwhile shows changes as staged that aren't any more, and a commit would find nothing.
  await refreshWorktreeGitStatus(worktreeLocation, key)
  const pullStashCommit = (result.conflicting && result.stashCommit) || null
  useGitReviewActionStore.getState().patch(key, { pullStashCommit })
  if (!result.merged) showOutcome(result)
  else if (result.stashPreserved) warnOfStash(result.leftInStash)
  if (result.conflicting) showConflicts(project.id, worktreePath)
  if (result.merged || result.conflicting) onComplete?.()
}

function showOutcome(result: ProcedureResult<'gitPullFromSource'>): void {
  const { conflicting, error, conflictFiles = [], stashCommit, stashPreserved } = result
  const title =
    (error && translateKnownMessage(error)) ||
    (conflicting ? t('git.merge.conflicts') : t('git.pull.failed', { detail: t('git.merge.failed') }))
  const lines = [
    conflictFiles.length > 0 && t('Conflicts:\n{files}', { files: conflictFiles.join('\n') }),
    stashCommit ? t('git.pull.reapplyAfterMerge') : stashPreserved && t('git.pull.stashPreserved'),
  ]
  toast.danger(title, { description: lines.filter(Boolean).join('\n') })
}
