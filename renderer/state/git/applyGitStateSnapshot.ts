/*
 * Compares two successive snapshots and writes only the differences to the store, mostly so that
 * repeated data doesn't replace equal values. Projects go first, then each target's folder status
 * and pull request. Pull requests are held once per snapshot and looked up through the target's
 * key, while the store keeps their summary per checkout and their details per number. Each step
 * reads the store anew, so it sees what earlier steps wrote.
 */
import {
  EMPTY_GIT_STATE_SNAPSHOT,
  type GitProjectState,
  type GitStateSnapshot,
  type GitTargetState,
} from '../../contracts/wire/gitStateDelta.ts'
import {
  branchListEquals,
  gitStatusEquals,
  prDataEquals,
  prDetailsEquals,
  worktreeListsEqual,
} from './gitEquality.ts'
import { folderStatus } from './folderStatus.ts'
import { prDetailsKey, targetPrKey, worktreeKey } from './prKeys.ts'
import { type ProjectGitSnapshot, useGitStatusStore } from './useGitStatusStore.ts'

/**
 * Applies what changed in a host's snapshot to the git status store. What the client has read by itself since
 * the previous snapshot stays, unless the host reports something new about it.
 */
export function applyGitStateSnapshot(
  snapshot: GitStateSnapshot,
  previous: GitStateSnapshot = EMPTY_GIT_STATE_SNAPSHOT,
): void {
  // Only entries of the new snapshot are visited, so a project or target that has disappeared from
  // it keeps its values in the store.
  for (const [key, project] of Object.entries(snapshot.projects)) {
    applyProject(project, previous.projects[key])
  }
  for (const [key, target] of Object.entries(snapshot.targets)) {
    applyTarget(target, previous.targets[key])
    applyPullRequest(target, previous.targets[key], snapshot, previous)
  }
}

function applyProject(project: GitProjectState, previous: GitProjectState | undefined): void {
  const { setGithubPollingProblem, setProjectSnapshot } = useGitStatusStore.getState()
  const { projectId } = project.ref
  setGithubPollingProblem(projectId, project.githubPollingProblem ?? null)
  const { status, branches, worktrees, ghAvailable } = project
  // A field that is missing or unchanged is left out of the object altogether, rather than being
  // set to undefined.
  const news: ProjectGitSnapshot = {
    ...(status && !gitStatusEquals(previous?.status, status) && { status }),
    ...(branches && !branchListEquals(previous?.branches, branches) && { branches }),
    ...(worktrees && !worktreeListsEqual(previous?.worktrees, worktrees) && { worktrees: [...worktrees] }),
    ...(ghAvailable !== previous?.ghAvailable && ghAvailable !== undefined && { ghAvailable }),
  }
  setProjectSnapshot(projectId, news)
}

function applyTarget({ ref, status }: GitTargetState, previous: GitTargetState | undefined): void {
  const git = useGitStatusStore.getState()
  const { projectId, worktreePath } = ref
  // A worktree whose status is no longer in the store gets it again even if the host reports the
  // same one. Comparing snapshots alone would leave it without a status.
  const isForgotten = worktreePath !== undefined && !folderStatus(git, projectId, worktreePath)
  if (!status || (!isForgotten && gitStatusEquals(previous?.status, status))) return
  if (worktreePath) git.setWorktreeStatus(worktreeKey(projectId, worktreePath), status)
  else git.setStatus(projectId, status)
}

function applyPullRequest(
  { ref, pullRequestKey }: GitTargetState,
  previousTarget: GitTargetState | undefined,
  snapshot: GitStateSnapshot,
  previous: GitStateSnapshot,
): void {
  const { setPrData, setPrDetails } = useGitStatusStore.getState()
  const prKey = targetPrKey(ref.projectId, ref.worktreePath)
  // On another pull request, equal data must still be written: if a target moves from A to B and B
  // was already in the previous snapshot, B's data is unchanged, but this checkout's key still
  // holds A.
  const isOtherPr = pullRequestKey !== previousTarget?.pullRequestKey
  // Null says that there is no pull request, which clears the summary once. An undefined key says
  // nothing, so the summary stays.
  if (pullRequestKey === null && isOtherPr) setPrData(prKey, null)
  const pullRequest = pullRequestKey ? snapshot.pullRequests[pullRequestKey] : undefined
  if (!pullRequest || !pullRequestKey) return
  const held = previous.pullRequests[pullRequestKey]
  const { data, details } = pullRequest
  if (isOtherPr || !prDataEquals(held?.data, data)) setPrData(prKey, data)
  if (details && (isOtherPr || !prDetailsEquals(held?.details, details))) {
    setPrDetails(prDetailsKey(ref.projectId, pullRequest.ref.prNumber), details)
  }
}
