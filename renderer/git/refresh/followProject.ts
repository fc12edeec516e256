/*
 * Turns the host's change reports, due fetches and polls into refreshes of one project's git
 * status. Calling the function queues the host's watch and a first full refresh at once. Reports
 * gather in `pending` until a timer fires, and worktrees are sent to the host only once the
 * project's own watch has succeeded. `stop` ends it: timers are cleared, queued work checks
 * `isStopped` before it starts, and refreshes get `isActive` to ask whether they still count.
 */
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { runKeyedAction } from '../../remote/keyedActions.ts'
import { callHost } from '../../runtime/bridge.ts'
import { type GitRefreshReach, mergeReach } from '../../sidebar/gitStatus/mergeRequests.ts'
import { projectsInView } from '../../sidebar/gitStatus/projectsInView.ts'
import { refreshProjectGitStatus } from '../../sidebar/gitStatus/refreshProjectGitStatus.ts'
import { sidebarVisibleWorktreePaths } from '../../sidebar/gitStatus/sidebarVisibleWorktreePaths.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'

const QUIET_MS = 250
const DETAILS_MS = 2000
export const FETCH_IN_VIEW_MS = 2 * 60_000
const FETCH_ELSEWHERE_MS = 10 * 60_000

type Pending = { reach: GitRefreshReach; timer: ReturnType<typeof setTimeout> }
export type FollowedProject = ReturnType<typeof followProject>

/** Keeps the git state of one project current, from now until `stop`. */
export function followProject(project: Project) {
  const { id: projectId, location: projectLocation } = project
  const pending: { watcher?: Pending; 'watcher-details'?: Pending } = {}
  let isStopped = false
  let isWatched = false
  let watchedWorktrees: string[] = []
  // With `at` at 0, the first check is due by time, in view or not.
  let lastFetch = { at: 0, isRunning: false, wasInView: false }
  const isActive = () => !isStopped

  /** A host with many projects gets one such request at a time. All of this is tried again by itself, sooner or later. */
  const inTurn = (queue: string, work: () => Promise<unknown>) =>
    ignoreFailure(runKeyedAction(`git:${queue}:${project.remoteServerId ?? 'local'}`, work, { queue: true }))

  function syncWatchedWorktrees(): void {
    const worktreePaths = sidebarVisibleWorktreePaths(projectId)
    // No path contains '\0', so the joined strings match only if the paths and their order do.
    if (!isWatched || isStopped || worktreePaths.join('\0') === watchedWorktrees.join('\0')) return
    const added = worktreePaths.filter((path) => !watchedWorktrees.includes(path))
    watchedWorktrees = worktreePaths
    ignoreFailure(callHost('gitWatchWorktrees', { projectId, worktreePaths }))
    if (added.length > 0)
      void refreshProjectGitStatus(project, 'manual', 'status', { isActive, worktreePaths: added })
  }

  // Merges a change into the refresh that already waits for the same reason. With changes every
  // 100 ms from 0 to 1500, the 'watcher' timer restarts each time and fires at 1750, while
  // 'watcher-details' keeps its first timer and fires at 2000.
  function schedule(reason: keyof typeof pending, changed: GitRefreshReach): void {
    const held = pending[reason]
    const reach = mergeReach(held?.reach, changed)
    // The quick look waits for a pause. The thorough one comes even if there is none.
    if (held && reason === 'watcher-details') return void (held.reach = reach)
    clearTimeout(held?.timer)
    const run = () => {
      const due = pending[reason]!.reach
      // Removed before the refresh starts, so a change during it gets a timer of its own.
      delete pending[reason]
      const withBranches = reason === 'watcher' && due.includeMainStatus && projectsInView().has(projectId)
      void refreshProjectGitStatus(project, reason, withBranches ? 'full' : 'status', { ...due, isActive })
    }
    pending[reason] = { reach, timer: setTimeout(run, reason === 'watcher' ? QUIET_MS : DETAILS_MS) }
  }

  inTurn('initial', async () => {
    if (isStopped) return
    const watched = callHost('gitWatchProject', { projectId, projectLocation })
    // A failed watch becomes false instead of an error, so the first refresh runs regardless.
    isWatched = await watched.then(
      () => true,
      () => false,
    )
    const refreshed = refreshProjectGitStatus(project, 'initial', 'full', { isActive })
    // Calls made before the watch succeeded returned without recording any path, so this one
    // catches up.
    syncWatchedWorktrees()
    await refreshed
  })

  return {
    project,
    syncWatchedWorktrees,

    /** The host has seen a change in this worktree, or in the project's own folder. */
    changed(worktreePath: string | undefined): void {
      const reach = worktreePath
        ? { includeMainStatus: false, worktreePaths: [worktreePath] }
        : { includeMainStatus: true }
      schedule('watcher', reach)
      schedule('watcher-details', reach)
    },

    fetchIfDue(isInView: boolean): void {
      const { at, isRunning, wasInView } = lastFetch
      // A project fetched 3 minutes ago is due in view, where the limit is 2 minutes, but not
      // elsewhere, where it is 10. Coming into view makes it due at once.
      const isDue =
        (isInView && !wasInView) || Date.now() - at >= (isInView ? FETCH_IN_VIEW_MS : FETCH_ELSEWHERE_MS)
      lastFetch.wasInView = isInView
      if (isRunning || !isDue || !useGitStatusStore.getState().statuses[projectId]?.hasRemote) return
      lastFetch = { at: Date.now(), isRunning: true, wasInView: isInView }
      inTurn('background-fetch', async () => {
        if (isStopped) return
        // The status is read again even if the fetch fails, and `isRunning` is released either
        // way.
        await callHost('gitFetch', { projectLocation, remote: 'origin', prune: true }).finally(() => {
          lastFetch.isRunning = false
          void refreshProjectGitStatus(project, 'fetch', 'full', { isActive })
        })
      })
    },

    poll: () => void refreshProjectGitStatus(project, 'poll', 'status', { isActive }),

    // `isWatched` is read when the queued turn comes, so a watch that was still being set up is
    // ended too.
    stop({ isHostThere }: { isHostThere: boolean }): void {
      isStopped = true
      for (const { timer } of Object.values(pending)) clearTimeout(timer)
      // In the same queue as the watch, so that neither overtakes the other.
      if (isHostThere)
        inTurn('initial', async () => isWatched && callHost('gitUnwatchProject', { projectId }))
    },
  }
}
