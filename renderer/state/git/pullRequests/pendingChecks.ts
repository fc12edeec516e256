/*
 * Re-reads visible pull requests every 20 seconds while their checks are pending.
 * `watchPendingChecks` recomputes the targets from the git status store and keeps them in module
 * state, where one shared timer picks up the current map at each tick. The timer doesn't recompute
 * the targets itself, so finished checks drop out only with the next call.
 */
import type { Project } from '../../../contracts/records/projects/project.ts'
import { prDetailsKey } from '../prKeys.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { pullRequestIsActive } from './badgeState.ts'
import { type BranchTarget, shownBranches } from './branchTargets.ts'
import { checksOfHead, combineChecksStatus } from './ciChecks.ts'
import { refreshBranchPullRequest } from './refreshBranchPullRequest.ts'

const INTERVAL_MS = 20_000

let targets = new Map<string, BranchTarget>()
let timer: ReturnType<typeof setInterval> | undefined

/**
 * Polls the visible pull requests whose checks are running. Call this whenever other pull requests become
 * visible, or their checks change.
 */
export function watchPendingChecks(projects: readonly Project[]): void {
  targets = collectPendingCheckTargets(projects)
  if (targets.size === 0) return stopPendingCheckWatch()
  // `??=` keeps a running timer, so frequent calls don't postpone the next tick.
  timer ??= setInterval(() => {
    for (const target of targets.values()) void refreshBranchPullRequest(target)
  }, INTERVAL_MS)
}

export function stopPendingCheckWatch(): void {
  clearInterval(timer)
  // Without this reset, `??=` would see the old handle and never start a timer again.
  timer = undefined
}

/** Returns the visible branches whose checks are running, keyed by `prDetailsKey`. */
function collectPendingCheckTargets(projects: readonly Project[]): Map<string, BranchTarget> {
  const { prData, prDetails, ghAvailable } = useGitStatusStore.getState()
  const pending = new Map<string, BranchTarget>()
  for (const { id: projectId, location: projectLocation } of projects) {
    if (!ghAvailable[projectId]) continue
    for (const [prKey, branch] of shownBranches(projectId)) {
      const summary = prData[prKey]
      if (!summary || !pullRequestIsActive(summary.state)) continue
      const detailsKey = prDetailsKey(projectId, summary.number)
      const checks = checksOfHead(summary, prDetails[detailsKey])
      if (combineChecksStatus(checks, summary.checksStatus) !== 'PENDING') continue
      // Two checkouts with the same pull request share this key, so it is read once per tick, for
      // the checkout found last.
      pending.set(detailsKey, { projectId, projectLocation, prKey, branch })
    }
  }
  return pending
}
