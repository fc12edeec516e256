import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { GitSummary } from '../../renderer/contracts/records/git/gitStatus.ts'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import type { GitProjectState, GitStateSnapshot } from '../../renderer/contracts/wire/gitStateDelta.ts'
import { forgetLists } from '../files/recentLists.ts'
import type { HostContext } from '../hostContext.ts'
import { CheckoutReads } from './checkoutReads.ts'
import { targetKey, type GitTarget } from './gitWatches.ts'
import { noteBranch } from './noteBranch.ts'
import { WatchedCheckout, type CheckoutNews } from './watchedCheckout.ts'

type Snapshot = { gitState: GitStateSnapshot; gitSummariesByThread: Record<string, GitSummary> }

/** Watches checkouts, and sends all clients their Git state whenever it changes. */
export class GitStateFeed {
  readonly #host: HostContext
  readonly #checkouts = new Map<string, WatchedCheckout>()
  /** Reads the Git state of any checkout, also of one that isn't watched. */
  readonly reads = new CheckoutReads((folder) =>
    [...this.#checkouts.values()].filter(({ target }) => target.folder === folder),
  )
  readonly #projects = new Map<string, GitProjectState>()
  /**
   * Clients ignore events with an older revision. The revision starts at the current time, so that it also
   * increases after the host was restarted.
   */
  #revision = Date.now()

  constructor(host: HostContext) {
    this.#host = host
  }

  /** Replaces the set of watched checkouts. */
  watch(targets: readonly GitTarget[]): void {
    const wanted = new Map(targets.map((target) => [targetKey(target), target]))
    for (const [key, { target }] of this.#checkouts) {
      // Errors of a watcher that is no longer needed don't matter.
      if (wanted.get(key)?.folder !== target.folder) ignoreFailure(this.#stop(key))
    }
    for (const [key, target] of wanted) if (!this.#checkouts.has(key)) this.#start(target)
  }

  /** Refreshes a folder immediately after a known change, without waiting for the file watcher. */
  touch(location: ProjectLocation): void {
    const folder = locationHostPath(location)
    forgetLists(folder)
    for (const checkout of this.#checkouts.values())
      if (checkout.target.folder === folder) checkout.changed('git')
  }

  /** Returns the initial state for a client that connects. */
  snapshot(): Snapshot {
    const known = [...this.#checkouts].filter(([, { status, target }]) => status && this.#isCurrent(target))
    const targets = known.map(([key, { target, status }]) => [key, { ref: refOf(target), status }])
    const gitState: GitStateSnapshot = {
      revision: this.#revision,
      projects: Object.fromEntries(this.#projects),
      targets: Object.fromEntries(targets),
      pullRequests: {},
      pullRequestKeyByBranch: {},
      projectPullRequestLists: {},
    }
    const summaries = known.map(([, checkout]) => this.#summaries(checkout))
    return { gitState, gitSummariesByThread: Object.assign({}, ...summaries) as Record<string, GitSummary> }
  }

  async close(): Promise<void> {
    await Promise.all([...this.#checkouts.keys()].map((key) => this.#stop(key)))
  }

  #start(target: GitTarget): void {
    const checkout: WatchedCheckout = new WatchedCheckout(target, {
      log: this.#host.log,
      readStatus: (folder) => this.reads.status(folder),
      ignoredFolders: (folder, answers) => this.reads.ignoredFolders(folder, answers),
      tell: (news) => this.#tell(checkout, news),
      fileChanged: (path, how) => this.#host.signals.fileWritten({ path, how }),
    })
    this.#checkouts.set(targetKey(target), checkout)
  }

  async #stop(key: string): Promise<void> {
    const checkout = this.#checkouts.get(key)
    this.#checkouts.delete(key)
    // The project's state must be removed, too. For a worktree, this is a no-op: the state is stored under
    // the project's id, which is the key of the project's own folder only.
    this.#projects.delete(key)
    await checkout?.close()
  }

  async #tell(checkout: WatchedCheckout, { status, changes }: CheckoutNews): Promise<void> {
    const { target } = checkout
    const isProject = target.worktreePath === undefined
    const project = isProject && changes.has('branches') ? await this.#readProject(target) : undefined
    if (this.#checkouts.get(targetKey(target)) !== checkout) return

    const isNewRepository = status.isRepo && checkout.status?.isRepo === false
    const isNewStatus = !isSame(status, checkout.status)
    const isNewProject = project !== undefined && !isSame(project, this.#projects.get(target.projectId))
    checkout.status = status
    if (!isProject && isNewStatus) noteBranch(this.#host, target.folder, status.branch)
    if (isNewProject) this.#projects.set(target.projectId, project)

    const { events } = this.#host
    const summaries = isNewStatus ? this.#summaries(checkout) : {}
    if (Object.keys(summaries).length > 0) events.publish({ type: 'remote-git-summaries', summaries })
    if (isNewStatus || isNewProject) {
      this.#revision += 1
      const patch = {
        revision: this.#revision,
        projects: isNewProject ? { [target.projectId]: project } : {},
        targets: isNewStatus ? { [targetKey(target)]: { ref: refOf(target), status } } : {},
      }
      events.publish({ type: 'remote-git-state', patch })
    }
    // Notify the desktop app's windows of the change. They then read the new Git state themselves.
    if (changes.has('git') || changes.has('branches'))
      events.publish({ type: 'git-changed', ...refOf(target) })
    if (changes.has('files')) {
      forgetLists(target.folder)
      events.publish({ type: 'project-tree-changed', ...refOf(target), gitChanged: isNewStatus })
    }
    // Restart the file watcher. It was started before the repository existed, and wouldn't report commits and
    // branches.
    if (isNewRepository) {
      ignoreFailure(this.#stop(targetKey(target)))
      this.#start(target)
    }
  }

  async #readProject({ projectId, folder }: GitTarget): Promise<GitProjectState> {
    // A fetch may also have changed the branches that the project's worktrees track, so check the worktrees
    // again. This isn't necessary when the project is read for the first time, because its worktrees are then
    // read as well.
    for (const checkout of this.#projects.has(projectId) ? this.#checkouts.values() : []) {
      const { target } = checkout
      if (target.projectId === projectId && target.worktreePath !== undefined) checkout.changed('git')
    }
    const [branches, worktrees] = await Promise.all([
      this.reads.branches(folder).catch(() => undefined),
      this.reads.worktrees(folder).catch(() => undefined),
    ])
    return { ref: { projectId }, ...(branches && { branches }), ...(worktrees && { worktrees }) }
  }

  /**
   * Whether a watched folder still belongs to its project. After a project has moved, its former folder is
   * watched until a client requests the new one.
   */
  #isCurrent({ projectId, worktreePath, folder }: GitTarget): boolean {
    const project = this.#host.catalog.project(projectId)
    return worktreePath !== undefined || !project || locationHostPath(project.location) === folder
  }

  /** Returns a short Git status for each thread, for clients that don't receive the full one. */
  #summaries({ target, status }: WatchedCheckout): Record<string, GitSummary> {
    if (!status) return {}
    const { isRepo, branch, ahead, behind, totalInsertions, totalDeletions } = status
    const summary = { isRepo, branch, ahead, behind, totalInsertions, totalDeletions }
    const threads = this.#host.catalog
      .threadsOf(target.projectId)
      .filter(({ worktreePath, archived }) => worktreePath === target.worktreePath && !archived)
    return Object.fromEntries(threads.map(({ id }) => [id, summary]))
  }
}

function refOf({ projectId, worktreePath }: GitTarget) {
  return { projectId, ...(worktreePath !== undefined && { worktreePath }) }
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)
