import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import type { ExperimentCandidate, Experiment } from '../../contracts/records/automation/experiment.ts'
import { hasUncommitted, type WorktreeInfo } from '../../contracts/records/git/gitStatus.ts'
import { locationAtPath, type ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import type { Seen } from '../../runtime/connections/seenNow.ts'
import { refreshProjectGitStatus } from '../../state/git/status/refreshProjectGitStatus.ts'
import { withFields } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getThread } from '../../state/selectors/records.ts'
import { threadsInWorktree } from '../../threads/actions/removal/worktreeGroups.ts'
import { runWorktreeCleanup } from '../../threads/actions/worktrees/removeProjectWorktree.ts'
import { normalizeWorktreePathKey } from '../../threads/actions/worktrees/worktreeOperations.ts'

/**
 * The ids of the threads whose worktrees were removed. If some worktrees couldn't be removed, `reason` says
 * why.
 */
export type Removal = { removedIds: string[]; isComplete: boolean; reason?: string | undefined }

/**
 * Returns the location of a candidate's worktree. Rejects if it no longer exists or wasn't created for this
 * candidate.
 */
export async function candidateWorktreeLocation(
  project: Project,
  candidate: ExperimentCandidate,
): Promise<ProjectLocation> {
  const { worktrees } = await callHost('gitListWorktrees', { projectLocation: project.location })
  const path = await findOwnedCandidateWorktree(project, candidate, worktrees)
  if (!path) throw missingWorktreeError()
  return locationAtPath(project.location, path)
}

async function findOwnedCandidateWorktree(
  { location: projectLocation }: Project,
  { threadId, worktreePath, worktreeBranch: branch, worktreeOwnerToken }: ExperimentCandidate,
  worktrees: readonly WorktreeInfo[],
): Promise<string | undefined> {
  const keyOf = (path: string) => normalizeWorktreePathKey(path, projectLocation.kind === 'windows')
  const known = [getThread(threadId)?.worktreePath, worktreePath].flatMap((path) => (path ? keyOf(path) : []))
  const atKnownPath = worktrees.filter(({ path }) => known.includes(keyOf(path)))
  const found = (atKnownPath.length > 0 ? atKnownPath : worktrees).find(
    (worktree) => worktree.branch === branch,
  )
  if (!found && atKnownPath.length > 0) throw wrongBranchError(branch)
  if (!found) return undefined
  const { ownerToken } = await callHost('gitGetWorktreeOwner', { projectLocation, branch })
  if (ownerToken !== worktreeOwnerToken) throw missingWorktreeError()
  return found.path
}

/** Returns the git status of an agent's worktree. Rejects if another branch is checked out there. */
export async function requireCandidateBranch(
  projectLocation: ProjectLocation,
  candidate: ExperimentCandidate,
) {
  const status = await callHost('getGitStatus', { projectLocation })
  if (status.branch !== candidate.worktreeBranch) throw wrongBranchError(candidate.worktreeBranch)
  return status
}

/** Returns the commit message, which describes the task for later readers of the history. */
export const candidateMessage = ({ title }: Experiment): string =>
  title.trim().split('\n')[0] || 'chore: apply experiment winner'

export async function commitCandidateChanges(
  projectLocation: ProjectLocation,
  candidate: ExperimentCandidate,
  message: string,
): Promise<void> {
  if (!hasUncommitted(await requireCandidateBranch(projectLocation, candidate))) return
  await callHost('gitCommit', { projectLocation, message, addAll: true }).catch((error: unknown) => {
    // The git status may list a file that was staged and deleted again. Git then has nothing to commit, which
    // isn't an error here.
    if (!isRecord(error) || error.code !== 'nothing_to_commit') throw error
  })
}

export const captureCandidateSnapshot = (experiment: Experiment, project: Project) =>
  callHost('captureExperimentSnapshot', snapshotRequest(experiment, project))

export function snapshotRequest({ id, baseCommit, candidates }: Experiment, { location }: Project) {
  return { experimentId: id, projectLocation: location, baseCommit, candidates: candidates.map(hostEntry) }
}

export function hostEntry({
  threadId,
  worktreeBranch,
  worktreeOwnerToken,
  worktreePath,
}: ExperimentCandidate) {
  return {
    threadId,
    branch: worktreeBranch,
    ownerToken: worktreeOwnerToken,
    ...(worktreePath && { worktreePath }),
  }
}

/**
 * Removes the worktrees of an experiment's agents. Never rejects. A worktree stays if it couldn't be removed,
 * or if it isn't certain that it belongs to the agent.
 */
export async function removeCandidateWorktrees(
  project: Project,
  candidates: readonly ExperimentCandidate[],
): Promise<Removal> {
  const projectLocation = project.location
  const removedIds = candidates.filter(isRemoved).map(({ threadId }) => threadId)
  const left = candidates.filter((candidate) => !isRemoved(candidate))
  if (left.length === 0) return { removedIds, isComplete: true }
  let reason: string | undefined
  const noteFailure = (error: unknown) => void (reason ??= translateErrorMessage(error))
  try {
    const { worktrees } = await callHost('gitListWorktrees', { projectLocation })
    const prepare = async (candidate: ExperimentCandidate) => {
      const worktreePath = await findOwnedCandidateWorktree(project, candidate, worktrees)
      if (worktreePath) {
        // The project's cleanup script could delete what another thread needs in this worktree. The host
        // checks this again before the removal.
        refuseWhileShared(project, candidate, worktreePath)
        await runWorktreeCleanup(project, worktreePath)
      }
      // The host must delete the agent's branch even if the worktree no longer exists, so return an entry
      // then, too.
      return hostEntry(withFields(candidate, { worktreePath }))
    }
    const prepared = await Promise.all(left.map((candidate) => prepare(candidate).catch(noteFailure)))
    const entries = prepared.filter((entry) => entry !== undefined)
    const answers = await callHost('removeExperimentWorktrees', { projectLocation, candidates: entries })
    answers.candidates.forEach(({ error }, index) => {
      if (error !== undefined) noteFailure(new Error(error))
      else removedIds.push(entries[index]!.threadId)
    })
  } catch (error) {
    noteFailure(error)
  }
  return { removedIds, isComplete: removedIds.length === candidates.length, reason }
}

/**
 * Throws if another thread uses the worktree, such as a fork or a thread that was handed to another agent.
 */
function refuseWhileShared({ id }: Project, { threadId }: ExperimentCandidate, worktreePath: string): void {
  const other = threadsInWorktree(useAppStore.getState().threads, id, worktreePath).find(
    (thread) => thread.id !== threadId && thread.parentThreadId !== threadId,
  )
  if (!other) return
  const { title, archived } = other
  throw new Error(
    archived
      ? t('The archived thread “{title}” uses one of its worktrees. Delete that thread first.', { title })
      : t('The thread “{title}” is working in one of its worktrees.', { title }),
  )
}

/**
 * Stops the agents of an experiment, then removes their worktrees. Never rejects. If an agent can't be
 * stopped, its worktree stays, because the agent would continue to write there.
 */
export async function closeAndRemoveCandidates(
  project: Project | undefined,
  candidates: readonly ExperimentCandidate[],
  seen: Seen,
): Promise<Removal> {
  const closings = await Promise.allSettled(candidates.map((candidate) => closeCandidate(candidate, seen)))
  const closed = candidates.filter((_candidate, index) => closings[index]?.status === 'fulfilled')
  const refusal = closings.find((closing) => closing.status === 'rejected')
  const { removedIds, reason } = project
    ? await removeCandidateWorktrees(project, closed)
    : { removedIds: closed.map(({ threadId }) => threadId), reason: undefined }
  return {
    removedIds,
    isComplete: removedIds.length === candidates.length,
    reason: refusal ? translateErrorMessage(refusal.reason) : reason,
  }
}

async function closeCandidate({ threadId }: ExperimentCandidate, seen: Seen): Promise<void> {
  const terms = seen(getThread(threadId)?.remoteServerId)
  // If the thread was deleted elsewhere, its agent has already stopped, so ignore that error.
  await callHost('closeThread', { threadId, ...terms }).catch((error: unknown) => {
    if (getThread(threadId)) throw error
  })
}

export const isRemoved = ({ worktreeState }: ExperimentCandidate) => worktreeState === 'removed'

export const asRemoved = (candidate: ExperimentCandidate): ExperimentCandidate =>
  withFields(candidate, { worktreeState: 'removed', worktreePath: undefined })

export function refreshProject(project: Project): void {
  ignoreFailure(refreshProjectGitStatus(project, 'manual', 'full')) // The project's next change reloads it.
}

export const missingWorktreeError = () =>
  new Error(t("The candidate's worktree is gone, or no longer belongs to this experiment."))

const wrongBranchError = (branch: string) =>
  new Error(t("The candidate's worktree is on another branch now. Switch it back to {branch}.", { branch }))
