/*
 * Polls a branch up to three times after a push, 5, 10 and 15 seconds in if answers are immediate,
 * and stores only the last result. `repolls` holds the current run for each key, and a run ends
 * once it is no longer the registered one.
 */
import type { PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { pullRequestIsActive } from './badgeState.ts'
import { type BranchTarget, shownBranches } from './branchTargets.ts'
import { fetchBranchPullRequest } from './pollPullRequests.ts'

const STEP_MS = 5000
const ATTEMPTS = 3

const repolls = new Map<string, BranchTarget>()

/**
 * Reads the pull request again after a push, until its checks appear. A forge takes a while to start them.
 */
export function startPushRepoll(target: BranchTarget): void {
  // The copy gives each run its own identity, so a second push with the same target object still
  // replaces the first run.
  const own = { ...target }
  repolls.set(own.prKey, own)
  // A replaced run must not delete its successor's entry.
  void repoll(own).finally(() => repolls.get(own.prKey) === own && repolls.delete(own.prKey))
}

export function cancelPushRepolls(projectId: string): void {
  for (const [prKey, target] of repolls) if (target.projectId === projectId) repolls.delete(prKey)
}

async function repoll(target: BranchTarget): Promise<void> {
  let latest: PrSummary | undefined
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    await new Promise((resolve) => setTimeout(resolve, STEP_MS))
    if (!isWorthPolling(target)) return
    latest = (await fetchBranchPullRequest(target, target.projectId).catch(() => null)) ?? latest
    // The branch may have switched during the request.
    if (!isWorthPolling(target)) return
    if (pullRequestIsActive(latest?.state) && latest?.checksStatus === 'PENDING') break
  }
  // Storing waits until here, so an early answer with the old checks isn't shown.
  if (latest) useGitStatusStore.getState().setPrData(target.prKey, latest)
}

function isWorthPolling(target: BranchTarget): boolean {
  const { projectId, prKey, branch } = target
  return (
    repolls.get(prKey) === target &&
    pullRequestIsActive(useGitStatusStore.getState().prData[prKey]?.state) &&
    shownBranches(projectId).get(prKey) === branch
  )
}
