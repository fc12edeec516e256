import { isRecord } from '../../contracts/helpers/isRecord.ts'
import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'
import { askToConfirm, type Question } from '../../frame/controls/askToConfirm.ts'
import { FileNames } from '../../frame/controls/FileNames.tsx'
import { rich } from '../../frame/text/rich.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { openProjectFileInEditor } from '../../threads/actions/panels/openProjectFileInEditor.ts'
import { wasDeclined } from '../../runtime/failureReports.ts'
import { agreeingToLoss } from '../actions/agreeingToLoss.tsx'
import { isOfOpenConflicts, notifyOpenConflicts } from '../actions/openConflicts.ts'
import { rereadGitStatus } from '../rereadGitStatus.ts'
import { getTargetStatus, pathsOf, type Review, revisionsOf, setTargetStatus } from '../reviewTarget.ts'

/*
 * The actions for changed files, used by the rows of the file list and by the phone's sheets. None of them
 * throws.
 */

const statuses = useGitStatusStore.getState

export function toggleStaged(review: Review, { path: filePath, staged }: GitFileChange): Promise<void> {
  const { projectLocation, storeKey, isWorktree } = review
  return move(
    review,
    () =>
      statuses()[staged ? 'optimisticUnstageFile' : 'optimisticStageFile'](storeKey, filePath, isWorktree),
    () => callHost(staged ? 'gitUnstage' : 'gitStage', { projectLocation, filePath }),
  )
}

export function toggleAllStaged(review: Review, staged: boolean): Promise<void> {
  const { projectLocation, storeKey, isWorktree } = review
  const shown = shownUnstaged(review)
  return move(
    review,
    () => statuses()[staged ? 'optimisticUnstageAll' : 'optimisticStageAll'](storeKey, isWorktree),
    () =>
      staged
        ? callHost('gitUnstageAll', { projectLocation })
        : callHost('gitStageAll', { projectLocation, shown }),
  )
}

export function discardFile(review: Review, change: GitFileChange): Promise<void> {
  const { path, status } = change
  const values = { file: <b className="font-medium wrap-anywhere text-foreground">{path}</b> }
  const body =
    status === '?'
      ? rich('{file} is new and will be deleted. A copy is kept for 30 days.', values)
      : rich(
          "The changes in {file} that aren't staged will be discarded. A copy is kept for 30 days.",
          values,
        )
  const { projectLocation } = review
  const revisions = revisionsOf([change])
  return discard(review, { title: t('Discard changes'), body, confirmLabel: t('Discard') }, (mayLose) =>
    callHost('gitRevert', { projectLocation, filePath: path, mayLose, revisions }),
  )
}

export function discardAll(review: Review): Promise<void> {
  // Discard only the files that are listed now: an agent may add more while the user reads the question. Leave out
  // repositories inside this one, because Git can't discard their changes.
  const unstaged = (getTargetStatus(review)?.unstaged ?? []).filter(({ isRepository }) => !isRepository)
  const shown = pathsOf(unstaged)
  const revisions = revisionsOf(unstaged)
  const names = unstaged.map(({ path }) => path)
  const body = (
    <div className="flex flex-col gap-1">
      <p>
        {t(
          '{count, plural, one {The changes to this file will be discarded. If it is new, it will be deleted. A copy is kept for 30 days.} other {The changes to these # files will be discarded, and new files will be deleted. A copy is kept for 30 days.}}',
          { count: names.length },
        )}
      </p>
      <FileNames names={names} />
    </div>
  )
  const { projectLocation } = review
  return discard(
    review,
    { title: t('Discard all changes'), body, confirmLabel: t('Discard all') },
    (mayLose) => callHost('gitRevertAll', { projectLocation, shown, mayLose, revisions }),
  )
}

const shownUnstaged = (review: Review) => pathsOf(getTargetStatus(review)?.unstaged ?? [])

export function openInEditor(review: Review, { path, status, staged }: GitFileChange): Promise<void> {
  // Files with conflicts don't need a diff, because the editor itself shows both sides of each conflict.
  const options = status === 'U' ? {} : { gitDiff: { staged, status } }
  // Close the full-window review, because it covers the editor.
  usePanelStore.getState().setGitOverlayOpen(false)
  return openProjectFileInEditor(review.project, review.worktreePath, review.worktreeBranch, path, options)
}

async function move(review: Review, showMove: () => void, call: () => Promise<void>): Promise<void> {
  const before = getTargetStatus(review)
  showMove()
  const guess = getTargetStatus(review)
  try {
    await call()
  } catch (error) {
    // The list already shows the file as staged or unstaged, although that has failed. Undo this here,
    // because no status can be read if the host is offline.
    if (before && getTargetStatus(review) === guess) setTargetStatus(review, before)
    if (isOfOpenConflicts(error)) notifyOpenConflicts(review, error)
    else showFailure(error)
  }
  await rereadGitStatus(review)
}

/**
 * Discards changes once the user has confirmed it. Asks again after a failure, so that the user can retry or
 * give up.
 */
async function discard(
  review: Review,
  question: Question,
  call: (mayLose: string[]) => Promise<void>,
): Promise<void> {
  let isDone = false
  while (!isDone && (await askToConfirm(question))) {
    try {
      await agreeingToLoss(call)
      isDone = true
    } catch (error) {
      // If the files have changed, the user must see the new changes before discarding them.
      isDone = wasDeclined(error) || (isRecord(error) && error.code === 'changed_meanwhile')
      showFailure(error)
    }
    await rereadGitStatus(review)
  }
}
