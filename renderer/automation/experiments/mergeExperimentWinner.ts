import type { Experiment, ExperimentCandidate } from '../../contracts/records/automation/experiment.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { notifyMerged } from '../../git/actions/notifyMerged.ts'
import { callHost } from '../../runtime/bridge.ts'
import { type Seen, seenNow } from '../../runtime/connections/seenNow.ts'
import { captureProductEvent } from '../../threads/actions/analytics/trackThreadEvents.ts'
import { isRefusedByHook, showMergeFailure } from '../../git/gitErrors.ts'
import { mergeWorktreeToSource } from '../../git/gitSync.ts'
import {
  candidateWorktreeLocation,
  candidateMessage,
  captureCandidateSnapshot,
  commitCandidateChanges,
  missingWorktreeError,
  refreshProject,
  requireCandidateBranch,
} from './candidateWorktrees.ts'
import { cleanUpExperiment } from './cleanUpExperiment.ts'
import { crownExperimentCandidate } from './crownExperimentCandidate.ts'
import { trackExperimentNotice } from './experimentNotices.ts'
import { commitManagedExperimentChange } from './rootExperimentAuthority.ts'
import { withExperimentOperation } from './withExperimentOperation.ts'

/**
 * Merges the winner into the base branch, then removes all worktrees. Resolves to true if the decision was
 * stored.
 */
export function mergeExperimentWinner(experimentId: string): Promise<boolean> {
  const seen = seenNow()
  return withExperimentOperation(
    experimentId,
    (experiment, project) => mergeWinner(experiment, project, seen),
    t("The winner couldn't be merged."),
  )
}

async function mergeWinner(experiment: Experiment, project: Project, seen: Seen): Promise<boolean> {
  const { crown, candidates, baseBranch: sourceBranch } = experiment
  const winner = candidates.find(({ threadId }) => threadId === crown?.threadId)
  if (!crown || !winner || experiment.status === 'decided') return false
  const merged = await mergeCandidate(experiment, project, winner)
  if (!merged) return false

  // The merge is done, so announce it now. If a later step fails, a separate message says so.
  if (merged.headCommit === experiment.baseCommit)
    toast.info(t('The winner made no changes, so there was nothing to merge.'))
  else {
    const sentence = t('The winner was merged into {sourceBranch}.', { sourceBranch })
    void notifyMerged(sentence, project.location, sourceBranch)
  }
  const decided = await commitManagedExperimentChange(experiment.id, (current) => ({
    record: {
      ...current,
      status: 'decided',
      winnerThreadId: winner.threadId,
      mergedCommit: merged.headCommit,
      updatedAt: new Date().toISOString(),
    },
  })).catch((error: unknown) => {
    // The merge is done, but the result couldn't be stored. Keep the worktrees, because the user needs them
    // to merge again, which finishes the experiment.
    const reason = translateErrorMessage(error)
    toast.warning(
      t("The experiment couldn't be marked as done. Merge again to finish it. {reason}", { reason }),
    )
    refreshProject(project)
  })
  if (!decided) return false
  const isComplete = await cleanUpExperiment(decided, project, seen)
  captureProductEvent('experiment.completed', () => ({
    action: 'merged',
    candidate_count: candidates.length,
    cleanup_complete: isComplete,
    winner_source: crown.source,
  }))
  return true
}

async function mergeCandidate(
  experiment: Experiment,
  project: Project,
  winner: ExperimentCandidate,
): Promise<{ headCommit: string } | false> {
  const { crown, baseBranch } = experiment
  const { location: projectLocation } = project
  const { worktreeBranch } = winner
  const judgedHash = crown?.source === 'ai' ? crown.snapshotHash : undefined
  const worktreeLocation = await candidateWorktreeLocation(project, winner)
  if (judgedHash && (await captureCandidateSnapshot(experiment, project)).hash !== judgedHash)
    return warnOfChanges(experiment, winner)

  await commitCandidateChanges(worktreeLocation, winner, candidateMessage(experiment))
  // A commit hook may have changed files, so take the snapshot after the commit.
  const snapshot = await captureCandidateSnapshot(experiment, project)
  if (judgedHash && snapshot.hash !== judgedHash) return warnOfChanges(experiment, winner)
  const expectedWorktreeCommit = snapshot.candidates.find(
    ({ threadId }) => threadId === winner.threadId,
  )?.headCommit
  if (!expectedWorktreeCommit) throw missingWorktreeError()

  const { sourceBranch } = await callHost('gitGetWorktreeSourceBranch', {
    projectLocation,
    branch: worktreeBranch,
  })
  if (sourceBranch !== baseBranch)
    throw new Error(t("The candidate's worktree no longer starts from {baseBranch}.", { baseBranch }))
  await requireCandidateBranch(worktreeLocation, winner)

  const merge = () =>
    mergeWorktreeToSource({
      projectLocation,
      worktreeLocation,
      worktreeBranch,
      sourceBranch,
      expectedWorktreeCommit,
    })
  // Try again, because only the answer may have been lost. Merging the same commit again is a no-op and
  // returns the current state.
  const result = await merge().catch((error: unknown) => {
    if (isRefusedByHook(error)) throw error
    return merge()
  })
  if (result.merged) return { headCommit: expectedWorktreeCommit }
  if (result.conflictFiles?.length) {
    // Replaces the host's message, whose advice doesn't work here: the git panel can't pull into the worktree
    // of an experiment's agent.
    const error = t(
      'The winner conflicts with {baseBranch}, so nothing was merged. Tell its agent to merge {baseBranch} into its own branch, then merge again.',
      { baseBranch },
    )
    showMergeFailure({ ...result, error })
  } else showMergeFailure(result)
  return false
}

/**
 * Warns that the candidates have changed their files since the judge chose the winner. Includes a button to
 * confirm the winner, because the user can't choose the current winner again in the list.
 */
function warnOfChanges({ id, candidates }: Experiment, winner: ExperimentCandidate): false {
  const text = t('The candidates have changed since they were judged. Judge again, or crown one yourself.')
  const actionProps = {
    children: t('Crown candidate {number}', { number: candidates.indexOf(winner) + 1 }),
    onPress: () => void crownExperimentCandidate(id, winner.threadId),
  }
  trackExperimentNotice(id, toast.warning(text, { timeout: 0, actionProps }))
  return false
}
