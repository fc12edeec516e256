/*
 * Shows the body of the changes panel: notices on top, the scrolling file sections in the middle,
 * and the commit, pull request and merge actions at the bottom. The status drives nearly
 * everything. Effects pass it on to the merge message, the recovery of a commit and the check for
 * lost comments, while `reviewFacts` turns it into the flags that choose the empty state and the
 * actions. Until a status exists, only a loader or an error is shown. Afterwards the last status
 * stays visible even if a later read fails.
 */
import { CloudOff, TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import { findExperimentByWorktree } from '../../state/app/useExperimentsStore.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { translateKnownMessage } from '../../frame/text/knownMessages.ts'
import { t } from '../../frame/text/t.ts'
import { isHostConnectionError } from '../../runtime/client/errors.ts'
import { targetPrKey } from '../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { recoverCommitOutcome, fillMergeMessage } from '../actions/commit.ts'
import { useSourceBranchInfo } from '../actions/useSourceBranchInfo.ts'
import { MergeConflictActions } from '../agents/MergeConflictActions.tsx'
import { CommitBox } from '../commit/CommitBox.tsx'
import { PHASE_LABELS } from '../commit/phaseLabels.ts'
import { MergeIntoSourceButton } from '../commit/MergeIntoSourceButton.tsx'
import { SlowWriterNotice } from '../commit/SlowWriterNotice.tsx'
import { offerLostComments } from '../diff/offerLostComments.ts'
import { ChangedFileSection, type ListMode } from '../list/ChangedFileSection.tsx'
import { useIsAfterFirstFrame } from '../list/useIsAfterFirstFrame.ts'
import { useNewPullRequest } from '../pullRequest/newPullRequest.ts'
import { CreatePullRequestRow } from '../pullRequest/CreatePullRequestRow.tsx'
import { PullRequestRows } from '../pullRequest/PullRequestRows.tsx'
import { useGitReviewPanelState } from '../useGitReviewActionStore.ts'
import { HeldProgramsNotice } from './HeldProgramsNotice.tsx'
import { FolderGone, NoChanges, NotARepository } from './emptyStates.tsx'
import { reviewFacts } from './reviewFacts.ts'
import type { GitReviewProps, GitReviewState } from './useGitReview.ts'

/**
 * How long to wait before treating a comment as lost because its file has no changes any more. Agents and
 * rebases may have stashed the changes only for a moment.
 */
const SETTLED_MS = 2000

type Props = GitReviewState & Pick<GitReviewProps, 'onMergeAndRemove'> & { list: ListMode }

/** The changed files, with the actions for them below. */
export function GitReviewPanelBody({
  review,
  status,
  readError,
  isRefreshing,
  refreshKey,
  list,
  onMergeAndRemove,
}: Props) {
  // Held as state so that the sections are rendered again with the element once it is mounted.
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  // Holds back the file sections and the commit box, so the panel's frame appears before they are
  // built.
  const isAfterFirstFrame = useIsAfterFirstFrame()
  const source = useSourceBranchInfo(review, status, refreshKey)
  // Undefined means that no status has been read yet, null that the status has no merge message.
  // The effect below needs this difference: it does nothing for undefined, but passes null on, so
  // `fillMergeMessage` also learns that there is no message any more.
  const mergeMessage = status && (status.mergeMessage ?? null)
  useEffect(() => {
    if (mergeMessage !== undefined) fillMergeMessage(review, mergeMessage)
  }, [review, mergeMessage])
  // A dependency of the recovery effect below, so the outcome is also asked for whenever the head
  // commit changes.
  const headSha = status?.headSha
  const { actionPhase } = useGitReviewPanelState(review.storeKey)
  const isAnswered = readError === undefined
  // Find out what became of an interrupted commit. Ask again once the host answers, because the page may have
  // been loaded offline.
  useEffect(() => {
    // No error counts as answered, so this also runs on mount, before the first read has finished.
    // If a read fails and a later one succeeds, `isAnswered` goes from false to true and the
    // effect runs again.
    if (isAnswered) void recoverCommitOutcome(review)
  }, [review, isAnswered, headSha])

  useEffect(() => {
    if (!status) return undefined
    // Each new status cancels the running timer and starts another. If statuses arrive at 0 and
    // 1500 ms, the check runs at 3500 ms with the second one, so changes that vanish only briefly
    // don't make a comment look lost.
    const timer = setTimeout(() => offerLostComments(review, status), SETTLED_MS)
    return () => clearTimeout(timer)
  }, [review, status])

  // The store holds the pull requests of many worktrees under such keys. Selecting a single entry
  // avoids a new render when another one changes.
  const prKey = targetPrKey(review.project.id, review.worktreePath)
  const pullRequest = useGitStatusStore(({ prData }) => prData[prKey])
  const newPullRequest = useNewPullRequest(review, status, source)
  // An entry that isn't there yet counts as no forge, so nothing that needs one is offered before
  // the answer is known.
  const hasForge = useGitStatusStore(({ ghAvailable }) => ghAvailable[review.project.id] === true)
  const defaultBranch = useGitStatusStore(({ branches }) => branches[review.project.id]?.defaultBranch)
  // While changes are being moved, an empty status is only a passing state. The name of the phase
  // is then shown in place of the message that there are no changes.
  const isMovingChanges = actionPhase === 'moving-changes'
  // The early returns have to stay below all hooks, because React needs the same hooks in the same
  // order on each render. Without a status, a missing error means that the first read is still
  // running.
  if (!status && readError === undefined) return <CenteredLoader size="md" />
  // Only reached if the first read failed. If a status is already there, an error leads to the
  // notice above the list instead, and the files stay visible.
  if (!status) {
    return (
      <EmptyState
        icon={CloudOff}
        title={t("The changes couldn't be loaded.")}
        description={translateErrorMessage(readError)}
      >
        <Button variant="secondary" isPending={isRefreshing} onPress={review.onRefresh}>
          {t('Try again')}
        </Button>
      </EmptyState>
    )
  }

  // If the host can't be reached, don't call the status outdated: the last known status may still be right,
  // and the thread already says that the host is unreachable.
  const isOutdated = readError !== undefined && !isHostConnectionError(readError)
  // Computed after the returns above because it needs a status. `source` and `pullRequest` may
  // still be undefined here, as they arrive separately.
  const facts = reviewFacts(status, {
    source,
    pullRequest,
    hasForge,
    defaultBranch,
    isWorktree: review.isWorktree,
    isExperimentWorktree: findExperimentByWorktree(review.project.id, review.worktreePath) !== undefined,
  })
  // This is also the order on screen, with conflicts first because they have to be resolved before
  // a commit. Sections without files are left out below, and `kind` serves as the React key.
  const sections = [
    { kind: 'conflicts', title: t('Conflicts'), files: facts.conflicts },
    { kind: 'staged', title: t('Staged'), files: status.staged },
    { kind: 'unstaged', title: t('Changes'), files: status.unstaged },
  ] as const
  // A read-only panel shows its reason in place of the whole action area and hides the notice
  // about held programs. `NoChanges` stays mounted and is switched by `isShown`, unlike the other
  // empty states. It is suppressed while the status is outdated, because an old empty list doesn't
  // prove that there are no changes now. If the host is merely unreachable, the status doesn't
  // count as outdated, so the message may stay.
  return (
    <>
      {isOutdated && (
        <div
          role="alert"
          className="flex shrink-0 items-center gap-2 border-b border-border px-3 py-2 text-xs text-muted"
        >
          <TriangleAlert aria-hidden className="size-4 shrink-0 text-warning" />
          <p className="min-w-0 flex-1 wrap-anywhere">
            <span className="text-foreground">{t("The changes couldn't be loaded.")}</span>{' '}
            {translateErrorMessage(readError)}
          </p>
          <Button size="sm" variant="secondary" isPending={isRefreshing} onPress={review.onRefresh}>
            {t('Try again')}
          </Button>
        </div>
      )}
      {status.unallowedPrograms && !review.readOnlyReason && (
        <HeldProgramsNotice review={review} programs={status.unallowedPrograms} />
      )}
      <div ref={setScroller} className="min-h-0 flex-1 overflow-x-hidden overflow-y-auto">
        <div className={facts.emptyState ? 'h-full' : 'flex flex-col gap-1 py-1'}>
          {sections.map(
            (section) =>
              isAfterFirstFrame &&
              section.files.length > 0 && (
                <ChangedFileSection
                  key={section.kind}
                  {...section}
                  review={review}
                  list={list}
                  scroller={scroller}
                />
              ),
          )}
          {facts.emptyState === 'not-a-repository' && <NotARepository review={review} />}
          {facts.emptyState === 'folder-gone' && <FolderGone review={review} />}
          {facts.emptyState === 'only-a-merge' && !status.conflictsOutside && (
            <EmptyState
              title={
                status.unfinishedCommand === 'am'
                  ? t("A patch doesn't apply. Make its changes in the files, then commit.")
                  : t('Commit to finish the merge.')
              }
            />
          )}
          {facts.emptyState === 'no-changes' && isMovingChanges && (
            <EmptyState title={t(PHASE_LABELS['moving-changes'])} />
          )}
          <NoChanges
            review={review}
            hasRemote={status.hasRemote}
            // Right after the first commit, the status may already count that commit in `ahead`, but not have
            // `headSha` yet.
            hasCommit={status.headSha !== undefined || status.ahead > 0}
            isPartOfRepository={status.isPartOfRepository === true}
            isShown={facts.emptyState === 'no-changes' && !isOutdated && !isMovingChanges}
          />
        </div>
      </div>
      {review.readOnlyReason ? (
        <div className="flex shrink-0 flex-col gap-2 border-t border-border p-2 text-sm wrap-anywhere">
          {status.conflictsOutside && <p>{translateKnownMessage(status.conflictsOutside)}</p>}
          <p className="text-muted">{review.readOnlyReason}</p>
        </div>
      ) : (
        <div
          data-keep-clear-of-toasts
          className={`flex shrink-0 flex-col gap-2 border-t border-border py-2 empty:hidden ${list.mode === 'panel' ? 'px-2' : ''}`}
        >
          {/* The buttons to commit, open a pull request and merge must never move. Otherwise, a second press could
              start another action. So they come last, and everything that appears or changes its height is above
              them. */}
          <PullRequestRows review={review} status={status} />
          {status.mergeInProgress && (
            <MergeConflictActions
              review={review}
              conflicts={facts.conflicts}
              outside={status.conflictsOutside}
              command={status.unfinishedCommand}
            />
          )}
          <SlowWriterNotice review={review} />
          {isAfterFirstFrame && status.isRepo && (
            <CommitBox review={review} status={status} facts={facts} newPullRequest={newPullRequest} />
          )}
          {facts.takesPullRequests && (
            <CreatePullRequestRow review={review} status={status} wanted={newPullRequest} />
          )}
          {facts.takesMerges && (
            <MergeIntoSourceButton
              review={review}
              status={status}
              sourceBranch={source?.sourceBranch ?? undefined}
              canMerge={facts.canMerge}
              onMergeAndRemove={onMergeAndRemove}
            />
          )}
        </div>
      )}
    </>
  )
}
