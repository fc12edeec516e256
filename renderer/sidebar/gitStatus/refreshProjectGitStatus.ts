/*
 * Reads a project's git state from the host and writes it to the git status store. A call either
 * joins the run that is already going for the project or starts one, which works through merged
 * requests until none is waiting. Each pass fetches first if asked to, then reads the project or
 * its main status side by side with the worktree statuses; a full read goes on to the source
 * branches. After each host answer the run checks that it is still current, so late results of a
 * pruned project are discarded.
 */
import type { WorktreeInfo } from '../../contracts/records/git/gitStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import {
  type GitRefreshReach,
  type GitRefreshReason,
  type GitRefreshRequest,
  type GitRefreshScope,
  mergeRequests,
} from './mergeRequests.ts'
import { projectsInView } from './projectsInView.ts'
import { sidebarVisibleWorktreePaths } from './sidebarVisibleWorktreePaths.ts'

type Place = Pick<Project, 'id' | 'location'>
type Options = Partial<GitRefreshReach> & {
  /** Whether the caller still wants the result. */
  isActive?: () => boolean
  fetchRemote?: boolean
}
type Run = { waiting?: GitRefreshRequest | undefined }
type Reading = Place & { detail: 'summary' | 'full'; isCurrent: () => boolean }

/**
 * Keyed by project id. The entry is both the lock and the identity of the current run: once it is
 * removed or replaced, the old run may no longer write.
 */
const runs = new Map<string, Run>()
const git = useGitStatusStore.getState
/** What can't be read stays as it was. */
const nothing = () => undefined

/**
 * Brings what is known of a project's repository up to date. One refresh of a project runs at a time; whatever may
 * have changed since it began is read by a single one after it. Never fails.
 */
export async function refreshProjectGitStatus(
  { id, location }: Place,
  reason: GitRefreshReason,
  scope: GitRefreshScope = 'full',
  { isActive = () => true, fetchRemote, worktreePaths, includeMainStatus = !worktreePaths }: Options = {},
): Promise<void> {
  if (!isActive()) return
  // With scope `status`, a caller that names worktrees gets only those, because
  // `includeMainStatus` then defaults to false.
  const request = { reason, scope, fetchRemote, worktreePaths, includeMainStatus }
  const running = runs.get(id)
  if (running) {
    // A poll that meets a run is dropped. Other requests merge into the waiting one, so three disk
    // changes during a read cause one more read. The caller returns at once, before its data has
    // arrived.
    if (reason !== 'poll') running.waiting = mergeRequests(running.waiting, request)
    return
  }

  const run: Run = { waiting: request }
  // Compares the run itself, because after pruning a newer run may be registered under the same
  // id.
  const isCurrent = () => runs.get(id) === run && isActive()
  runs.set(id, run)
  while (run.waiting && isCurrent()) {
    const next = run.waiting
    // Cleared before the read starts, so that requests arriving meanwhile are kept for the next
    // pass.
    run.waiting = undefined
    // Counting lines can wait where nobody looks.
    const detail = next.reason === 'watcher' && !projectsInView().has(id) ? 'summary' : 'full'
    await refresh({ id, location, detail, isCurrent }, next)
  }
  // The entry may belong to a newer run by now, which must keep it.
  if (runs.get(id) === run) runs.delete(id)
}

/** What is being read of all other projects is dropped when it arrives. */
export function pruneGitPollingState(kept: ReadonlySet<string>): void {
  for (const id of runs.keys()) if (!kept.has(id)) runs.delete(id)
}

async function refresh(reading: Reading, request: GitRefreshRequest): Promise<void> {
  // A failed fetch, for example while offline, doesn't prevent the local reads below.
  if (request.fetchRemote) {
    await callHost('gitFetch', { projectLocation: reading.location, remote: 'origin', prune: true }).catch(
      nothing,
    )
    if (!reading.isCurrent()) return
  }
  const { scope, includeMainStatus, worktreePaths } = request
  const visible = sidebarVisibleWorktreePaths(reading.id)
  // Requested paths that aren't visible by the time the request runs are left out.
  const paths = worktreePaths ? visible.filter((path) => worktreePaths.includes(path)) : visible
  await Promise.all([
    scope === 'full' ? readProject(reading, paths) : includeMainStatus && readMainStatus(reading),
    paths.length > 0 && readWorktreeStatuses(reading, paths),
  ])
}

async function readMainStatus({ id, location: projectLocation, detail, isCurrent }: Reading): Promise<void> {
  const status = await callHost('getGitStatus', { projectLocation, detail }).catch(nothing)
  if (status && isCurrent()) git().setStatus(id, status)
}

async function readWorktreeStatuses(reading: Reading, worktreePaths: string[]): Promise<void> {
  const { location: projectLocation, detail, isCurrent } = reading
  const answer = await callHost('gitWorktreeStatusBatch', { projectLocation, worktreePaths, detail }).catch(
    nothing,
  )
  if (answer && isCurrent()) git().setWorktreeStatuses(answer.statuses)
}

async function readProject(reading: Reading, worktreePaths: string[]): Promise<void> {
  const { id, location: projectLocation, isCurrent } = reading
  // Asked for again on each full read until the store holds true for this project.
  const includeGhCheck = git().ghAvailable[id] !== true
  const snapshot = await callHost('gitProjectSnapshot', { projectLocation, includeGhCheck }).catch(nothing)
  if (!snapshot || !isCurrent()) return
  git().setProjectSnapshot(id, { ...snapshot, ghAvailable: snapshot.ghAvailable || undefined })
  const worktrees = snapshot.worktrees?.filter(
    ({ path, branch, isMain }) => !isMain && branch && worktreePaths.includes(path),
  )
  if (worktrees?.length) await readSourceBranches(reading, worktrees)
}

async function readSourceBranches(
  { location: projectLocation, isCurrent }: Reading,
  worktrees: WorktreeInfo[],
) {
  const branches = worktrees.map(({ branch }) => branch)
  const answer = await callHost('gitWorktreeSourceBranchBatch', { projectLocation, branches }).catch(nothing)
  if (!answer || !isCurrent()) return
  // A branch without a result is left out of the batch. For one that has a result, missing fields
  // become null or 0.
  const infos = worktrees.flatMap(({ path, branch }) => {
    const found = answer.results[branch]
    if (!found) return []
    const { sourceBranch = null, commitsAhead = 0, sourceAhead = 0 } = found
    return [[path, { sourceBranch, commitsAhead, sourceAhead }] as const]
  })
  git().setWorktreeSourceInfoBatch(Object.fromEntries(infos))
}
