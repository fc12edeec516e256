/*
 * Renders the commit area of a review in one of three forms, chosen by the review facts. With
 * nothing to commit or sync, the commit button is disabled but its menu can still pull from the
 * source branch. With nothing to commit but something to sync, the button pushes or syncs.
 * Otherwise there is a message field with a commit button, and a separate push button above them
 * if earlier commits wait. The panel state, shared through the review's store key, decides what is
 * disabled and where progress shows.
 */
import {
  ArrowDown,
  ArrowUp,
  Check,
  GitMerge,
  GitPullRequestCreate,
  type LucideIcon,
  RefreshCw,
} from 'lucide-react'
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { type Message, msg, t } from '../../frame/text/t.ts'
import type { GitSyncCommand } from '../gitSync.ts'
import { commit } from '../actions/commit.ts'
import { openPullRequest, pushAndCreatePullRequest } from '../actions/createPullRequest.ts'
import { pullSourceBranch } from '../actions/merges.ts'
import { needsPush, runSyncAction } from '../actions/sync.ts'
import type { ReviewFacts } from '../panel/reviewFacts.ts'
import type { NewPullRequest } from '../pullRequest/newPullRequest.ts'
import type { Review } from '../reviewTarget.ts'
import { useGitReviewPanelState } from '../useGitReviewActionStore.ts'
import { CommitMessageField } from './CommitMessageField.tsx'
import {
  availableCommitModes,
  type CommitMode,
  effectiveCommitMode,
  pullCommands,
  syncMenuCommands,
} from './commitModes.ts'
import { PHASE_LABELS } from './phaseLabels.ts'
import { type Choice, SplitButton } from './SplitButton.tsx'

/**
 * The labels are only translated when commitChoice passes them through t, which replaces the label
 * spread from here.
 */
const COMMIT_LOOKS: Record<CommitMode, { label: Message; icon: LucideIcon }> = {
  commit: { label: msg('Commit'), icon: Check },
  'commit-push': { label: msg('Commit and push'), icon: ArrowUp },
  'commit-push-pr': { label: msg('Commit, push and create a pull request'), icon: GitPullRequestCreate },
}

type Props = {
  review: Review
  status: GitStatusEntry
  facts: ReviewFacts
  /** Undefined if no pull request can be opened for the branch. */
  newPullRequest: NewPullRequest | undefined
}

/** Commits changes. With nothing to commit, the same button syncs the branch with its remote. */
export function CommitBox({ review, status, facts, newPullRequest }: Props) {
  const panel = useGitReviewPanelState(review.storeKey)
  const { actionPhase, isCommitting, isSyncing, isPullingFromSource } = panel
  const storedMode = useSharedSettingsStore((state) => state.commitDefaultAction)
  // Any running action disables all buttons here, even one whose progress is shown elsewhere.
  const isBusy = actionPhase !== null
  // The commit button doesn't show the progress of merges and new pull requests, because they have buttons of
  // their own.
  const isToldBelow =
    panel.isMerging || actionPhase === 'generating-pr-summary' || actionPhase === 'creating-pr'
  // False, not text, when idle or when the progress is told below. SplitButton then keeps its
  // normal label.
  const phaseText = actionPhase !== null && !isToldBelow && t(PHASE_LABELS[actionPhase])
  const sync = (command: GitSyncCommand) => syncChoice(review, status, command)
  const { sourceToPull } = facts
  const fromSource: Choice[] = sourceToPull
    ? [
        {
          id: 'pull-from-source',
          label: t('Pull from {branch} ({count})', sourceToPull),
          icon: GitMerge,
          run: () => pullSourceBranch(review, sourceToPull.branch),
        },
      ]
    : []

  const possible = { hasRemote: status.hasRemote, canCreatePr: newPullRequest !== undefined }
  // The stored mode may be impossible for this branch. With 'commit-push-pr' stored and a remote,
  // but no pull request to open, the mode is 'commit-push'.
  const mode = effectiveCommitMode(storedMode, possible)
  const commitChoice = (id: CommitMode): Choice => ({
    id,
    ...COMMIT_LOOKS[id],
    label: t(COMMIT_LOOKS[id].label),
    run() {
      // Choosing another mode from the menu also makes it the default. The main button leaves the
      // setting alone, so a stored mode that is impossible for now comes back once it is possible
      // again.
      if (id !== mode) useSharedSettingsStore.getState().setCommitDefaultAction(id)
      // Each mode but 'commit' pushes afterwards. The pull request is opened from the afterPush
      // callback, because its branch has to be on the remote first.
      return commit(review, {
        pushAfter: id !== 'commit',
        ...(id === 'commit-push-pr' &&
          newPullRequest && { afterPush: (handle) => openPullRequest(review, newPullRequest, handle) }),
      })
    },
  })

  if (!facts.hasSomethingToCommit && !facts.canSync) {
    return (
      <SplitButton
        main={commitChoice('commit')}
        others={fromSource}
        menuLabel={t('More ways to sync')}
        variant="secondary"
        isDisabled={isBusy}
        isMainDisabled
        busyText={isPullingFromSource && phaseText}
      />
    )
  }

  if (!facts.hasSomethingToCommit) {
    const main = sync(needsPush(status) ? 'push' : 'sync')
    // The main action is left out of its own menu. With a tracked branch that is 2 ahead and 1
    // behind, and 'sync' as the main action, the menu has pull, pullRebase, push and syncRebase.
    const others = syncMenuCommands(status).filter((command) => command !== main.id)
    // Also offered for a branch without a tracking branch, even with 0 commits ahead, because its
    // first push is still due.
    const pushPr: Choice[] =
      newPullRequest && (status.ahead > 0 || !status.tracking)
        ? [
            {
              id: 'push-pr',
              label: t('Push and create a pull request'),
              icon: GitPullRequestCreate,
              run: () => pushAndCreatePullRequest(review, newPullRequest),
            },
          ]
        : []
    return (
      <SplitButton
        main={main}
        others={[...others.map(sync), ...pushPr, ...fromSource]}
        menuLabel={t('More ways to sync')}
        variant={status.ahead + status.behind > 0 ? 'primary' : 'secondary'}
        isDisabled={isBusy}
        busyText={phaseText}
      />
    )
  }

  const otherModes = availableCommitModes(possible).filter((other) => other !== mode)
  // Commits from before can be pushed while new changes wait, but not in the middle of a merge.
  const canPush = status.hasRemote && status.ahead > 0 && !status.mergeInProgress
  // The push button above shows the progress of pulls, too, but only appears if there is something to push.
  const isPulling = isPullingFromSource || (isSyncing && !canPush)
  // The message field can submit by keyboard while the buttons are disabled, so its onSubmit
  // checks isBusy itself. The push button leaves out progress during a commit, because the commit
  // button shows that, including the push that follows.
  return (
    <>
      {canPush && (
        <SplitButton
          // If the remote has new commits, too, a push would be rejected, so sync instead.
          main={sync(needsPush(status) ? 'push' : 'sync')}
          variant="secondary"
          isDisabled={isBusy}
          busyText={isSyncing && !isCommitting && phaseText}
        />
      )}
      <CommitMessageField
        review={review}
        isMerging={status.mergeInProgress === true}
        onSubmit={() => !isBusy && commitChoice(mode).run()}
      />
      <SplitButton
        main={commitChoice(mode)}
        others={[...otherModes.map(commitChoice), ...pullCommands(status).map(sync), ...fromSource]}
        menuLabel={t('More ways to commit')}
        isDisabled={isBusy}
        busyText={(isCommitting || isPulling || actionPhase === 'moving-changes') && phaseText}
      />
    </>
  )
}

function syncChoice(review: Review, { ahead, behind }: GitStatusEntry, command: GitSyncCommand): Choice {
  // Zero counts become false and are filtered out. Being 2 ahead and 1 behind gives "Sync ↓1 ↑2",
  // and 0 and 0 gives just "Sync".
  const counts = [behind > 0 && `↓${behind}`, ahead > 0 && `↑${ahead}`].filter(Boolean)
  // Looks are built for all commands, though one is used. The Record type makes a new
  // GitSyncCommand without a look a type error.
  const looks: Record<GitSyncCommand, Pick<Choice, 'label' | 'icon'>> = {
    pull: { label: t('Pull ({behind})', { behind }), icon: ArrowDown },
    pullRebase: { label: t('Pull with rebase ({behind})', { behind }), icon: ArrowDown },
    push: {
      label:
        ahead > 0 ? t('{ahead, plural, one {Push # commit} other {Push # commits}}', { ahead }) : t('Push'),
      icon: ArrowUp,
    },
    sync: { label: [t('Sync'), ...counts].join(' '), icon: RefreshCw },
    syncRebase: { label: t('Sync with rebase'), icon: RefreshCw },
  }
  return { id: command, ...looks[command], run: () => runSyncAction(review, command) }
}
