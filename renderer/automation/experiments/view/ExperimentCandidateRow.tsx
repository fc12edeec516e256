/*
 * Shows one candidate of an experiment with its agent, branch, changes and the actions that fit
 * its state. The row looks up the thread and settles on a worktree path, then passes both to the
 * statistics and the buttons. Before the decision, a candidate can be crowned, and the crowned one
 * can be turned into a pull request or merged. Afterwards, the actions give way to a mark on the
 * winner. The row changes nothing itself, but reports presses through its callbacks.
 */
import { Dropdown } from '@heroui/react/dropdown'
import { ChevronDown, Crown, GitMerge, GitPullRequest, Trophy } from 'lucide-react'
import { threadIconTone } from '../../../agents/icon/threadIconTone.ts'
import { ThreadProviderIcon } from '../../../agents/icon/ThreadProviderIcon.tsx'
import type { Experiment, ExperimentCandidate } from '../../../contracts/records/automation/experiment.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { isCutShort, type Thread } from '../../../contracts/records/threads/thread.ts'
import { isActiveThreadStatus } from '../../../contracts/records/threads/threadStatus.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { DropdownRoot } from '../../../frame/controls/menu/DropdownRoot.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { t } from '../../../frame/text/t.ts'
import {
  PULL_REQUEST_BADGES,
  pullRequestBadgeState,
  pullRequestDisplayState,
} from '../../../state/git/pullRequests/badgeState.ts'
import { folderStatus } from '../../../state/git/folderStatus.ts'
import { worktreeKey } from '../../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { useThread } from '../../../state/selectors/records.ts'
import { navigateToThread } from '../../../threads/actions/navigation/navigateToThread.ts'
import { openGitReview } from '../../../threads/actions/panels/openGitReview.ts'
import { useThreadHasLiveWorkflow } from '../../../threads/workflows/useThreadLiveWorkflowStore.ts'
import type { CandidateName } from '../candidateNames.ts'
import { isRemoved } from '../candidateWorktrees.ts'
import { useCandidateStats } from './useCandidateStats.ts'
import type { ExperimentOperation } from './useOperation.ts'

type Props = {
  experiment: Experiment
  project: Project
  candidate: ExperimentCandidate
  number: number
  name: CandidateName
  /**
   * The operation in progress, or undefined if there is none. Any value locks the crown, pull
   * request and merge buttons, and 'merge' or 'pr' also shows which one is pending.
   */
  operation: ExperimentOperation | undefined
  /** Whether any agent of the experiment is still working. */
  isActive: boolean
  /**
   * These callbacks get no arguments, so the parent must bind them to this candidate.
   */
  onCrown: () => void
  onCreatePr: () => void
  onMerge: () => void
}
/**
 * The props together with what the row looked up, so that the statistics and the buttons work on
 * the same thread and path.
 */
type Placed = Props & { thread: Thread | undefined; worktreePath: string | undefined }

const PRESSABLE = 'rounded-sm outline-focus focus-visible:outline-2'

export function ExperimentCandidateRow(props: Props) {
  const { experiment, candidate, number, operation, isActive } = props
  // `props.name` is an object, whose own `name` is the text to show. The details, if there are
  // any, stand before the branch.
  const { name, details } = props.name
  const { threadId, worktreeBranch } = candidate
  const thread = useThread(threadId)
  // The thread's path wins, because `provideWorktrees` sets it before the record is stored. The
  // candidate's path is the fallback, for example if the thread no longer exists.
  const placed = { ...props, thread, worktreePath: thread?.worktreePath ?? candidate.worktreePath }
  // The crown is the choice before the merge, and the winner is stored with the decision. They are
  // compared separately, so the crown icon appears for either.
  const isWinner = experiment.winnerThreadId === threadId
  const isCrowned = experiment.crown?.threadId === threadId
  const isDecided = experiment.status === 'decided'
  return (
    // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- the surrounding list is a surface
    <div role="listitem" className={`flex items-center gap-3 px-3 py-2 ${isWinner ? 'bg-success/5' : ''}`}>
      <span className="w-3 shrink-0 text-xs text-muted tabular-nums">{number}</span>
      {thread ? <ThreadProviderIcon thread={thread} /> : <span className="size-4 shrink-0" />}
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-1.5">
          <button
            type="button"
            aria-label={t('Open candidate {number}: {name}', { number, name })}
            disabled={!thread}
            className={`truncate font-medium enabled:hover:underline ${PRESSABLE}`}
            onClick={() => navigateToThread(threadId)}
          >
            {name}
          </button>
          {(isCrowned || isWinner) && (
            <Crown aria-label={t('Crowned')} className="size-3.5 shrink-0 text-warning" />
          )}
        </div>
        <p className="truncate text-xs text-muted">
          {thread && threadIconTone(thread) === 'error' ? (
            <>
              <span className="text-danger">{t('Failed')}</span>
              {' · '}
            </>
          ) : (
            isCutShort(thread) &&
            !isActiveThreadStatus(thread!.status) && (
              <>
                <span className="text-warning">{t('Stopped before it finished')}</span>
                {' · '}
              </>
            )
          )}
          {details && `${details} · `}
          <span title={worktreeBranch} className="font-mono">
            {worktreeBranch}
          </span>
        </p>
      </div>
      <CandidateStats {...placed} />
      {isDecided && (
        <span className="flex min-w-20 shrink-0 items-center justify-end gap-1.5 font-medium">
          {isWinner && <Trophy aria-hidden className="size-4 text-success" />}
          {isWinner && t('Winner')}
        </span>
      )}
      {!isDecided && (
        <div className="flex shrink-0 justify-end md:min-w-36">
          {isCrowned ? (
            <CrownedActions {...placed} />
          ) : (
            <Button
              variant="ghost"
              aria-label={t('Crown candidate {number}', { number })}
              isDisabled={operation !== undefined || isActive || isRemoved(candidate)}
              onPress={props.onCrown}
            >
              <Crown />
              {t('Crown')}
            </Button>
          )}
        </div>
      )}
    </div>
  )
}

/**
 * Shows one thing at a time, and the order of the checks decides which: creation of the worktree,
 * a question from the agent, then the changes. A question therefore hides the counts even if there
 * are changes.
 */
function CandidateStats({ experiment, project, candidate, thread, worktreePath }: Placed) {
  const hasWorkflow = useThreadHasLiveWorkflow(candidate.threadId)
  // A live workflow counts as activity even if the thread's own status says otherwise, because it
  // may still change files.
  const isActive = hasWorkflow || thread?.status === 'launching' || thread?.status === 'working'
  // The hook must run before the early returns below, since React needs the same hooks in the same
  // order on each render.
  const { stats, isRefreshing } = useCandidateStats({
    projectLocation: project.location,
    worktreePath,
    baseCommit: experiment.baseCommit,
    worktreeState: candidate.worktreeState,
    status: useGitStatusStore((git) =>
      worktreePath ? folderStatus(git, project.id, worktreePath) : undefined,
    ),
    isActive,
  })
  // Both conditions are needed. Once the thread has another status, that is more useful to show
  // than the pending worktree.
  if (candidate.worktreeState === 'pending' && thread?.status === 'inactive') {
    return (
      <span className="appears-late flex shrink-0 items-center gap-1.5 px-2 text-xs text-muted">
        <PixelLoader className="size-3" />
        {t('Creating the worktree')}
      </span>
    )
  }
  if (thread?.status === 'needs_approval' || thread?.status === 'needs_reply') {
    return (
      <button
        type="button"
        className={`shrink-0 px-2 py-0.5 text-xs text-warning hover:bg-default-soft ${PRESSABLE}`}
        onClick={() => navigateToThread(thread.id)}
      >
        {t('Waiting for your answer')}
      </button>
    )
  }
  // Leaves the place empty instead of showing a number that may turn out wrong.
  if (stats === 'loading') return null
  // Don't say that there are no changes while the agent may still be making some, or the count isn't up to
  // date.
  if (stats !== 'unavailable' && stats.files === 0 && (isActive || isRefreshing)) return null
  // With 0 files and an idle agent, this says "No changes". With 0 files and a working agent, the
  // check above has already returned null. With 3 files, the counts below appear even during a
  // refresh, with a loader beside them.
  if (stats === 'unavailable' || stats.files === 0) {
    // Tells a worktree that was removed from one whose changes couldn't be determined. It is used
    // only if the statistics are unavailable.
    const without = isRemoved(candidate) ? t('Worktree removed') : t('Changes unavailable')
    return (
      <span className="shrink-0 px-2 text-xs text-muted">
        {stats === 'unavailable' ? without : t('No changes')}
      </span>
    )
  }
  return (
    <button
      type="button"
      title={t('Review changes')}
      className={`flex shrink-0 flex-col items-end px-2 py-0.5 text-xs tabular-nums hover:bg-default-soft ${PRESSABLE}`}
      onClick={() => openGitReview(project.id, worktreePath)}
    >
      <span>
        <span className="text-success">{`+${stats.insertions}`}</span>{' '}
        <span className="text-danger">{`−${stats.deletions}`}</span>
      </span>
      <span className="flex items-center gap-1 text-muted">
        {isRefreshing && <PixelLoader className="appears-late size-3" />}
        {t('{count, plural, one {# file} other {# files}}', { count: stats.files })}
      </span>
    </button>
  )
}

/**
 * Offers the ways to finish with the crowned candidate: a main button for the pull request, and a
 * menu for the direct merge.
 */
function CrownedActions({ project, thread, worktreePath, operation, isActive, onCreatePr, onMerge }: Placed) {
  // Pull requests are stored by project and worktree, so there is nothing to look up without a
  // path.
  const pullRequest = useGitStatusStore((git) =>
    worktreePath ? git.prData[worktreeKey(project.id, worktreePath)] : undefined,
  )
  // The thread remembers its number even if the store has no data. With 42 there and nothing in
  // the store, the button still shows #42, and `state` stays undefined, which doesn't count as
  // closed.
  const number = pullRequest?.number ?? thread?.prNumber
  const state = pullRequest ? pullRequestDisplayState(pullRequest) : undefined
  // Computed even without a pull request, hence the empty object as a fallback. The badge is used
  // only if there is a number.
  const badge =
    PULL_REQUEST_BADGES[pullRequestBadgeState(state, pullRequest?.checksStatus, pullRequest ?? {})]
  // Kept apart from `isActive`, because an existing pull request can still be opened while agents
  // work. Creating one or merging has to wait for them.
  const isLocked = operation !== undefined
  // A running merge comes first, so it replaces the pull request button even if there is a number.
  // A closed pull request counts like none, so another one can be created.
  return (
    <div className="flex gap-px [&>:first-child]:rounded-r-none [&>:last-child]:rounded-l-none">
      {operation === 'merge' ? (
        <Button isDisabled isPending>
          <GitMerge />
          {t('Merge')}
        </Button>
      ) : number !== undefined && state !== 'closed' ? (
        <IconButton
          variant="secondary"
          label={t('Pull request #{number}: {status}', { number: String(number), status: t(badge.label) })}
          isDisabled={isLocked || !worktreePath}
          onPress={() => openGitReview(project.id, worktreePath)}
        >
          <GitPullRequest className={badge.className} />
        </IconButton>
      ) : (
        <Button isDisabled={isLocked || isActive} isPending={operation === 'pr'} onPress={onCreatePr}>
          <GitPullRequest />
          {t('Create PR')}
        </Button>
      )}
      <DropdownRoot>
        <Button isIconOnly aria-label={t('More ways to finish')} isDisabled={isLocked || isActive}>
          <ChevronDown />
        </Button>
        <Dropdown.Popover placement="bottom end">
          <Dropdown.Menu onAction={onMerge}>
            <Dropdown.Item id="merge" textValue={t('Merge')} className="h-auto py-1.5">
              <GitMerge aria-hidden className="size-4 shrink-0" />
              <span className="flex flex-col">
                {t('Merge')}
                <span className="text-xs text-muted">
                  {t('Into the base branch, without a pull request')}
                </span>
              </span>
            </Dropdown.Item>
          </Dropdown.Menu>
        </Dropdown.Popover>
      </DropdownRoot>
    </div>
  )
}
