import { shallow } from 'zustand/shallow'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { runKeyedAction } from '../../../remote/keyedActions.ts'
import { callHost, isSideChatOrThreadWindow } from '../../../runtime/bridge.ts'
import { readWorktreeSources, readWorktreeStatuses } from '../status/gitReads.ts'
import {
  fetchRemotes,
  forgetGitPollingState,
  refreshProjectGitStatus,
} from '../status/refreshProjectGitStatus.ts'
import { type Checkouts, mergeCheckouts } from '../status/refreshRequest.ts'
import { sidebarVisibleWorktreePaths } from '../status/visibleWorktrees.ts'
import { followSwitchedBranches } from '../pullRequests/followSwitchedBranches.ts'
import { refreshProjectPullRequests } from '../pullRequests/refreshProjectPullRequests.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'

/** Time from the last of several file changes to the refresh. */
const QUICK_REFRESH_MS = 250
/**
 * Time from the first of several file changes to a refresh of the line counts, so that they also change while
 * an agent edits files without a pause.
 */
const DETAILS_REFRESH_MS = 2000
/** Timers may fire slightly early, which must not delay a fetch by a whole interval. */
const FETCH_SLACK_MS = 10_000

type WatcherReason = 'watcher' | 'watcher-details'
type PendingGitRefresh = { checkouts: Checkouts; timer: ReturnType<typeof setTimeout> }

/** Watches one project while its host is reachable. Once stopped, nothing that it began has any effect. */
export class WatchedProject {
  readonly project: Project
  readonly #pending = new Map<WatcherReason, PendingGitRefresh>()
  readonly #isActive = () => !this.#isStopped
  #isStopped = false
  #isRegistered = false
  /** The visible worktrees, as of the last update. Undefined before the first refresh. */
  #worktreePaths: readonly string[] | undefined
  #branches: unknown
  /** The branches of visible checkouts, keyed like their pull requests. */
  #shownBranches: ReadonlyMap<string, string> = new Map()
  #lastFetchAt = -Infinity
  #isFetching = false
  /** Whether a `git fetch` was postponed, because the host hadn't reported yet whether there is a remote. */
  #owesFetch = false

  constructor(project: Project) {
    this.project = project
    this.#inTurn('initial', () => this.#start())
  }

  stop({ isReachable }: { isReachable: boolean }): void {
    const projectId = this.project.id
    this.#isStopped = true
    for (const { timer } of this.#pending.values()) clearTimeout(timer)
    forgetGitPollingState(projectId)
    // Use the same queue as for starting to watch the project, so that the host receives both calls in the
    // right order.
    this.#inTurn('initial', async () => {
      if (isReachable && this.#isRegistered) await callHost('gitUnwatchProject', { projectId })
    })
  }

  /**
   * Call when the host reports a change in a worktree. Without a path, the change is in the project's own
   * folder.
   */
  changed(worktreePath: string | undefined): void {
    const checkouts = {
      includeMainStatus: !worktreePath,
      worktreePaths: worktreePath ? [worktreePath] : undefined,
    }
    const quick = this.#pending.get('watcher')
    clearTimeout(quick?.timer)
    this.#schedule('watcher', quick ? mergeCheckouts(quick.checkouts, checkouts) : checkouts)
    const details = this.#pending.get('watcher-details')
    if (details) details.checkouts = mergeCheckouts(details.checkouts, checkouts)
    else this.#schedule('watcher-details', checkouts)
  }

  /** Makes the host watch the visible worktrees, and reads those that have just become visible. */
  syncWorktrees(): void {
    const before = this.#worktreePaths
    if (!before) return
    const { project } = this
    const read = { project, isCurrent: this.#isActive }
    const paths = this.#watchVisibleWorktrees()
    const added = paths.filter((path) => !before.includes(path))
    if (added.length > 0) {
      void readWorktreeStatuses(read, added)
      void refreshProjectPullRequests(project)
    }
    // A paired host reports new commits by itself, but not how far the worktrees have then diverged from
    // their source branches. So read that after each change of a branch.
    const branches = useGitStatusStore.getState().branches[project.id]
    const hasMoved = Boolean(project.remoteServerId) && branches !== this.#branches
    this.#branches = branches
    if (hasMoved || added.length > 0) void readWorktreeSources(read, hasMoved ? paths : added)
    this.#shownBranches = followSwitchedBranches(project, this.#shownBranches)
  }

  fetchIfOlderThan(milliseconds: number): void {
    const { project } = this
    const isDue = Date.now() - this.#lastFetchAt >= milliseconds - FETCH_SLACK_MS
    const status = useGitStatusStore.getState().statuses[project.id]
    this.#owesFetch = isDue && !status
    if (!isDue || this.#isFetching || !status?.hasRemote) return
    this.#isFetching = true
    this.#inTurn('background-fetch', async () => {
      if (this.#isStopped) return
      this.#lastFetchAt = Date.now()
      await fetchRemotes(project)
      this.#isFetching = false
      void refreshProjectGitStatus(project, 'fetch', 'full', { isActive: this.#isActive })
    })
  }

  /**
   * Reads the git status of a project inside WSL, where the host can't watch for changes. Call this
   * regularly.
   */
  pollIfWsl(): void {
    const { project } = this
    if (project.location.kind !== 'wsl' || !useGitStatusStore.getState().statuses[project.id]?.isRepo) return
    void refreshProjectGitStatus(project, 'poll', 'status', { isActive: this.#isActive })
  }

  async #start(): Promise<void> {
    const { id: projectId, location: projectLocation } = this.project
    if (this.#isStopped) return
    // The host keeps one list of watched worktrees for all windows of a desktop. Only the main window sends
    // it, because its list includes the worktrees shown in the others.
    if (!isSideChatOrThreadWindow()) {
      const watch = callHost('gitWatchProject', { projectId, projectLocation })
      this.#isRegistered = await watch.then(
        () => true,
        () => false,
      )
    }
    if (this.#isStopped) return
    forgetGitPollingState(projectId)
    this.#watchVisibleWorktrees()
    await refreshProjectGitStatus(this.project, 'initial', 'full', { isActive: this.#isActive })
    if (this.#owesFetch) this.fetchIfOlderThan(0)
  }

  #watchVisibleWorktrees(): readonly string[] {
    const projectId = this.project.id
    const worktreePaths = sidebarVisibleWorktreePaths(projectId)
    if (this.#isRegistered && !shallow(worktreePaths, this.#worktreePaths ?? [])) {
      // If this fails, the worktrees are only refreshed along with the project.
      ignoreFailure(callHost('gitWatchWorktrees', { projectId, worktreePaths }))
    }
    this.#worktreePaths = worktreePaths
    return worktreePaths
  }

  #schedule(reason: WatcherReason, checkouts: Checkouts): void {
    const { project } = this
    const run = () => {
      this.#pending.delete(reason)
      // Read branches and worktrees only after a change in the project's own folder, which contains git's
      // data on them. Never do so inside WSL, where each read starts a process.
      const isFull =
        reason === 'watcher' && pending.checkouts.includeMainStatus && project.location.kind !== 'wsl'
      const options = { ...pending.checkouts, isActive: this.#isActive }
      void refreshProjectGitStatus(project, reason, isFull ? 'full' : 'status', options)
    }
    const pending = {
      checkouts,
      timer: setTimeout(run, reason === 'watcher' ? QUICK_REFRESH_MS : DETAILS_REFRESH_MS),
    }
    this.#pending.set(reason, pending)
  }

  /** Runs `work` for one project of each host at a time, so that many projects don't overload the host. */
  #inTurn(queue: 'initial' | 'background-fetch', work: () => Promise<void>): void {
    const key = `git:${queue}:${this.project.remoteServerId ?? 'local'}`
    ignoreFailure(runKeyedAction(key, work, { queue: true }))
  }
}
