import { trackedRemoteOfBranch } from '../../../contracts/records/git/gitStatus.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { folderStatus } from '../folderStatus.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { cancelPushRepolls } from '../pullRequests/pushRepoll.ts'
import { readShownPullRequests } from '../pullRequests/readShownPullRequests.ts'
import { cancelBranchRefreshes } from '../pullRequests/refreshBranchPullRequest.ts'
import { forgetProjectPullRequests } from '../pullRequests/refreshProjectPullRequests.ts'
import {
  type GitRead,
  readMainStatus,
  readSnapshot,
  readWorktreeSources,
  readWorktreeStatuses,
} from './gitReads.ts'
import {
  type Checkouts,
  mergeRefreshRequests,
  type RefreshReason,
  type RefreshRequest,
  type RefreshScope,
} from './refreshRequest.ts'
import { sidebarVisibleWorktreePaths } from './visibleWorktrees.ts'

type Options = Partial<Checkouts> & {
  /** Whether the caller still wants the result. */
  isActive?: () => boolean
  fetchRemote?: boolean | undefined
}

type Run = { waiting?: RefreshRequest | undefined; ended: Promise<void> }

const runs = new Map<string, Run>()

/**
 * Updates the git state of a project. Only one refresh runs at a time, and changes reported during it are
 * combined into a single further refresh. Resolves when the requested data has been read. Never rejects.
 */
export async function refreshProjectGitStatus(
  project: GitRead['project'],
  reason: RefreshReason,
  scope: RefreshScope = 'full',
  {
    isActive = () => true,
    fetchRemote = false,
    worktreePaths,
    includeMainStatus = !worktreePaths,
  }: Options = {},
): Promise<void> {
  if (!isActive()) return
  const request = { reason, scope, fetchRemote, includeMainStatus, worktreePaths }
  const running = runs.get(project.id)
  if (running) {
    running.waiting = mergeRefreshRequests(running.waiting, request)
    return running.ended
  }

  const run: Run = { ended: Promise.resolve() }
  runs.set(project.id, run)
  const isCurrent = () => runs.get(project.id) === run && isActive()
  const refreshed = refresh({ project, isCurrent, isQuick: reason === 'watcher' }, request)
  run.ended = refreshed.then(() => {
    if (runs.get(project.id) !== run) return undefined
    runs.delete(project.id)
    const { waiting } = run
    return waiting && refreshProjectGitStatus(project, waiting.reason, waiting.scope, waiting)
  })
  return refreshed
}

/**
 * Cancels all running and waiting reads for a project that is no longer watched. The store keeps its data.
 */
export function forgetGitPollingState(projectId: string): void {
  runs.delete(projectId)
  forgetProjectPullRequests(projectId)
  cancelBranchRefreshes(projectId)
  cancelPushRepolls(projectId)
}

/** Never rejects: while offline, the known state of the remotes stays. */
export async function fetchRemotes({ id, location: projectLocation }: GitRead['project']): Promise<void> {
  const tracked = trackedRemotes(id)
  const { branches } = useGitStatusStore.getState().branches[id] ?? {}
  // If there is no remote called "origin", hosts fetch the default remote when asked for "origin". That may
  // be one of the tracked remotes, so only ask for those, or it would be fetched twice.
  const hasOrigin = branches?.some(({ remote }) => remote === 'origin') ?? true
  const usual = hasOrigin || tracked.length === 0 ? ['origin'] : []
  for (const remote of new Set([...usual, ...tracked])) {
    const fetch = { projectLocation, remote, prune: true, isRefresh: true }
    await callHost('gitFetch', fetch).catch(() => undefined)
  }
}

/**
 * Returns the remotes of the branches that are checked out. In the clone of a fork, branches often track the
 * original repository instead of the fork.
 */
function trackedRemotes(projectId: string): string[] {
  const state = useGitStatusStore.getState()
  return [undefined, ...sidebarVisibleWorktreePaths(projectId)].flatMap((path) => {
    const status = folderStatus(state, projectId, path)
    return (status && trackedRemoteOfBranch(status, status.branch)) ?? []
  })
}

async function refresh(read: GitRead, request: RefreshRequest): Promise<void> {
  const { project, isCurrent } = read
  const { reason, worktreePaths } = request
  if (request.fetchRemote) await fetchRemotes(project)
  if (!isCurrent()) return

  if (request.scope === 'status') {
    const visible = sidebarVisibleWorktreePaths(project.id)
    const paths = visible.filter((path) => worktreePaths?.includes(path) ?? true)
    await Promise.all([request.includeMainStatus && readMainStatus(read), readWorktreeStatuses(read, paths)])
    return
  }

  const knowsWorktrees = await readSnapshot(read)
  if (!isCurrent()) return
  // After a fetch, only read the worktrees inside WSL. Elsewhere, the host watches them and reports what has
  // changed.
  const readsStatuses = knowsWorktrees && (reason !== 'fetch' || project.location.kind === 'wsl')
  const isUrgent = reason === 'manual' || reason === 'fetch'
  await Promise.all([
    readsStatuses && readWorktreeStatuses(read, sidebarVisibleWorktreePaths(project.id)),
    knowsWorktrees && readWorktreeSources(read),
    // Quick refreshes follow each saved file. They skip pull requests, so that saving files doesn't use up
    // the account's rate limit at the forge.
    !read.isQuick && readShownPullRequests(project, { isUrgent, isCurrent }),
  ])
}
