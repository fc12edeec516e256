import {
  commitManagedExperimentChange,
  type ExperimentChange,
} from '../../automation/experiments/rootExperimentAuthority.ts'
import { listExperiments } from '../app/useExperimentsStore.ts'
import type { Experiment, ExperimentCandidate } from '../../contracts/records/automation/experiment.ts'
import type { WorktreeInfo } from '../../contracts/records/git/gitStatus.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { callHost } from '../../runtime/bridge.ts'
import { withFields } from '../app/recordKeys.ts'
import { useAppStore } from '../app/store.ts'
import { reportHydrationFailure } from './reportHydrationFailure.ts'

/** What git reports about the worktree of one candidate. */
export type WorktreeFinding = {
  branch: string
  /**
   * The path of the agent's worktree. Absent if git has no worktree on the agent's branch, or only one that
   * wasn't created for this agent.
   */
  path?: string
  /** Whether there is still a worktree at the path stored for the agent. */
  isPathPresent: boolean
  state: ExperimentCandidate['worktreeState']
}
type Findings = ReadonlyMap<string, WorktreeFinding>

/**
 * Updates the stored worktree paths of experiments from git, because worktrees may have been moved or removed
 * while no window was open.
 */
export async function reconcileExperimentWorktrees(): Promise<void> {
  const experiments = listExperiments()
  const findings = new Map<string, WorktreeFinding>()
  for (const { id, location } of useAppStore.getState().projects) {
    const candidates = experiments
      .filter(({ projectId }) => projectId === id)
      .flatMap((each) => each.candidates)
    if (candidates.length > 0) await checkCandidates(location, candidates, findings)
  }
  if (findings.size === 0) return

  const now = new Date().toISOString()
  useAppStore.setState(({ threads }) => {
    const next = threads.map((thread) => applyFindingToThread(thread, findings.get(thread.id), now))
    return next.some((thread, index) => thread !== threads[index]) ? { threads: next } : {}
  })
  for (const { id, candidates } of experiments) {
    if (!candidates.some(({ threadId }) => findings.has(threadId))) continue
    // Another window may have changed the experiment while git was asked, for instance to start its agents.
    // Git's answer is then outdated, so ignore it.
    const change = (experiment: Experiment) =>
      experiment.candidates.every(
        ({ worktreeState }, index) => worktreeState === candidates[index]?.worktreeState,
      )
        ? applyFindingsToExperiment(experiment, findings, now)
        : null
    commitManagedExperimentChange(id, change).catch(reportHydrationFailure)
  }
}

async function checkCandidates(
  projectLocation: ProjectLocation,
  candidates: readonly ExperimentCandidate[],
  findings: Map<string, WorktreeFinding>,
): Promise<void> {
  try {
    const { worktrees } = await callHost('gitListWorktrees', { projectLocation })
    for (const candidate of candidates) {
      const finding = await checkCandidate(projectLocation, candidate, worktrees)
      if (finding) findings.set(candidate.threadId, finding)
    }
  } catch (error) {
    reportHydrationFailure(error)
  }
}

/**
 * Checks whether a candidate still has its worktree. Returns undefined if that is unclear, because git failed
 * or the agent has checked out another branch. The stored worktree must then stay: without one, the agent
 * would work in the project's main folder.
 */
async function checkCandidate(
  projectLocation: ProjectLocation,
  candidate: ExperimentCandidate,
  worktrees: readonly WorktreeInfo[],
): Promise<WorktreeFinding | undefined> {
  const { threadId, worktreeBranch: branch, worktreeState: state, worktreeOwnerToken } = candidate
  if (state === 'removed') return { branch, isPathPresent: false, state }
  const thread = useAppStore.getState().threads.find(({ id }) => id === threadId)
  const expected = [thread?.worktreePath, candidate.worktreePath].flatMap((path) =>
    path ? comparablePath(path, projectLocation) : [],
  )
  const isPathPresent = worktrees.some(({ path }) => expected.includes(comparablePath(path, projectLocation)))
  const path = worktrees.find((worktree) => worktree.branch === branch)?.path
  if (!path) return isPathPresent ? undefined : { branch, isPathPresent, state }
  try {
    const { ownerToken } = await callHost('gitGetWorktreeOwner', { projectLocation, branch })
    return ownerToken === worktreeOwnerToken
      ? { branch, path, isPathPresent, state: 'owned' }
      : { branch, isPathPresent, state }
  } catch (error) {
    reportHydrationFailure(error)
    return undefined
  }
}

function applyFindingToThread(thread: Thread, finding: WorktreeFinding | undefined, now: string): Thread {
  if (!finding) return thread
  const { path, branch } = finding
  const isSettled = path
    ? thread.worktreePath === path && thread.worktreeBranch === branch
    : thread.worktreePath === undefined
  return isSettled
    ? thread
    : withFields(thread, { worktreePath: path, worktreeBranch: branch, updatedAt: now })
}

/** Returns the change to an experiment if the worktrees of its candidates have changed. Otherwise null. */
export function applyFindingsToExperiment(
  experiment: Experiment,
  findings: Findings,
  now: string,
): ExperimentChange | null {
  const rows: NonNullable<ExperimentChange['rows']> = []
  const candidates = experiment.candidates.map((candidate) => {
    const finding = findings.get(candidate.threadId)
    const { worktreePath, worktreeState } = candidate
    if (!finding || (worktreeState === 'removed' && finding.state !== 'removed')) return candidate
    const { path, branch, state } = finding
    if (worktreePath === path && worktreeState === state) return candidate
    if (!path && finding.isPathPresent) return withFields(candidate, { worktreeState: state })
    if (path) rows.push({ threadId: candidate.threadId, worktree: { path, branch } })
    else if (worktreePath) rows.push({ threadId: candidate.threadId, worktree: null })
    return withFields(candidate, { worktreePath: path, worktreeState: state })
  })
  const hasChanged = candidates.some((candidate, index) => candidate !== experiment.candidates[index])
  return hasChanged ? { record: { ...experiment, candidates, updatedAt: now }, rows } : null
}

function comparablePath(path: string, location: ProjectLocation): string {
  const normal = path.replaceAll('\\', '/').replace(/\/+$/, '')
  return location.kind === 'windows' ? normal.toLowerCase() : normal
}
