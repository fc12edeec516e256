import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { GitStatusEntry, GitSummary } from '../../renderer/contracts/records/gitStatus.ts'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/location.ts'
import type { GitProjectState, GitStateSnapshot } from '../../renderer/contracts/wire/gitStateDelta.ts'
import type { HostContext } from '../hostContext.ts'
import { listBranches } from './branches.ts'
import { targetKey, type GitTarget } from './gitWatches.ts'
import { readStatus } from './readStatus.ts'
import { watchCheckout, type CheckoutChange } from './watchCheckout.ts'
import { listWorktrees } from './worktrees.ts'

type Watched = {
  target: GitTarget
  watcher: Promise<{ close(): Promise<void> } | undefined>
  changes: Set<CheckoutChange>
  timer: NodeJS.Timeout | undefined
  isReading: boolean
  status: GitStatusEntry | undefined
}

/** A build or a checkout changes many files at once; one look afterwards is enough. */
const QUIET_MS = 250

/** Watches checkouts and tells all clients how git sees them, whenever that changes. */
export class GitStateFeed {
  readonly #host: HostContext
  readonly #watched = new Map<string, Watched>()
  readonly #projects = new Map<string, GitProjectState>()
  /** Clients ignore what isn't newer than they know, also after this host has started anew. */
  #revision = Date.now()

  constructor(host: HostContext) {
    this.#host = host
  }

  /** Watches exactly these from now on. */
  watch(targets: readonly GitTarget[]): void {
    const wanted = new Map(targets.map((target) => [targetKey(target), target]))
    for (const [key, { target }] of this.#watched) {
      if (wanted.get(key)?.folder !== target.folder) ignoreFailure(this.#stop(key))
    }
    for (const [key, target] of wanted) if (!this.#watched.has(key)) this.#start(key, target)
  }

  /** Someone says that files changed there, so there is no need to wait until the disk tells. */
  touch(location: ProjectLocation): void {
    const folder = locationHostPath(location)
    for (const watched of this.#watched.values()) {
      if (watched.target.folder === folder) this.#changed(watched, 'git')
    }
  }

  /** What a client starts from when it connects. */
  snapshot(): { gitState: GitStateSnapshot; gitSummariesByThread: Record<string, GitSummary> } {
    const known = [...this.#watched].filter(([, { status }]) => status)
    return {
      gitState: {
        revision: this.#revision,
        projects: Object.fromEntries(this.#projects),
        targets: Object.fromEntries(
          known.map(([key, { target, status }]) => [key, { ref: refOf(target), status }]),
        ),
        pullRequests: {},
        pullRequestKeyByBranch: {},
        projectPullRequestLists: {},
      },
      gitSummariesByThread: Object.assign(
        {},
        ...known.map(([, watched]) => this.#summaries(watched)),
      ) as Record<string, GitSummary>,
    }
  }

  async close(): Promise<void> {
    await Promise.all([...this.#watched.keys()].map((key) => this.#stop(key)))
  }

  #start(key: string, target: GitTarget): void {
    const { folder, worktreePath } = target
    const watcher = watchCheckout(
      folder,
      { withBranches: worktreePath === undefined },
      {
        changed: (what) => this.#changed(watched, what),
        failed: (error) =>
          this.#host.log('git', `Watching ${folder}: ${error instanceof Error ? error.message : error}`),
      },
    ).catch((error: Error) => {
      this.#host.log('git', `${folder} can't be watched: ${error.message}`)
      return undefined
    })
    const watched: Watched = {
      target,
      watcher,
      changes: new Set(),
      timer: undefined,
      isReading: false,
      status: undefined,
    }
    this.#watched.set(key, watched)
    this.#changed(watched, 'branches')
  }

  async #stop(key: string): Promise<void> {
    const watched = this.#watched.get(key)
    this.#watched.delete(key)
    clearTimeout(watched?.timer)
    if (watched?.target.worktreePath === undefined) this.#projects.delete(watched?.target.projectId ?? '')
    await (await watched?.watcher)?.close()
  }

  #changed(watched: Watched, what: CheckoutChange): void {
    watched.changes.add(what)
    if (!watched.isReading) this.#schedule(watched, QUIET_MS)
  }

  #schedule(watched: Watched, delay: number): void {
    watched.timer ??= setTimeout(() => {
      watched.timer = undefined
      this.#read(watched).catch((error: Error) => this.#host.log('git', error.message))
    }, delay)
  }

  async #read(watched: Watched): Promise<void> {
    const { target } = watched
    const changes = new Set(watched.changes)
    watched.changes.clear()
    watched.isReading = true
    const began = performance.now()
    try {
      const status = await readStatus(target.folder)
      const project = changes.has('branches') ? await this.#readProject(target) : undefined
      if (this.#watched.get(targetKey(target)) === watched)
        this.#publish(watched, { status, project, changes })
    } finally {
      watched.isReading = false
      // In a large repository that never rests, git would else run all the time.
      if (watched.changes.size > 0)
        this.#schedule(watched, Math.max(QUIET_MS, 3 * (performance.now() - began)))
    }
  }

  /** Branches and worktrees belong to the project; a fetch may also have moved what its worktrees track. */
  async #readProject({ projectId, worktreePath, folder }: GitTarget): Promise<GitProjectState | undefined> {
    if (worktreePath !== undefined) return undefined
    for (const other of this.#watched.values()) {
      if (other.target.projectId === projectId && other.target.worktreePath !== undefined)
        this.#changed(other, 'git')
    }
    const [branches, worktrees] = await Promise.all([
      listBranches(folder, { includeRemote: true }).catch(() => undefined),
      listWorktrees(folder).catch(() => undefined),
    ])
    return { ref: { projectId }, ...(branches && { branches }), ...(worktrees && { worktrees }) }
  }

  #publish(
    watched: Watched,
    {
      status,
      project,
      changes,
    }: { status: GitStatusEntry; project: GitProjectState | undefined; changes: Set<CheckoutChange> },
  ): void {
    const { events } = this.#host
    const { target } = watched
    const isNewStatus = JSON.stringify(status) !== JSON.stringify(watched.status)
    const isNewProject =
      project && JSON.stringify(project) !== JSON.stringify(this.#projects.get(target.projectId))
    const isFirst = watched.status === undefined
    watched.status = status
    if (isNewProject) this.#projects.set(target.projectId, project)

    const summaries = this.#summaries(watched)
    if (isNewStatus && Object.keys(summaries).length > 0)
      events.publish({ type: 'remote-git-summaries', summaries })
    if (isNewStatus || isNewProject) {
      this.#revision += 1
      const patch = {
        revision: this.#revision,
        projects: isNewProject ? { [target.projectId]: project } : {},
        targets: isNewStatus ? { [targetKey(target)]: { ref: refOf(target), status } } : {},
      }
      events.publish({ type: 'remote-git-state', patch })
    }
    if (isFirst) return
    // Windows of a desktop shell read the rest themselves when they hear of it.
    if (changes.has('git') || changes.has('branches'))
      events.publish({ type: 'git-changed', ...refOf(target) })
    if (changes.has('files')) {
      events.publish({ type: 'project-tree-changed', ...refOf(target), gitChanged: isNewStatus })
    }
  }

  #summaries({ target, status }: Watched): Record<string, GitSummary> {
    if (!status) return {}
    const { isRepo, branch, ahead, behind, totalInsertions, totalDeletions } = status
    const summary = { isRepo, branch, ahead, behind, totalInsertions, totalDeletions }
    const threads = this.#host.catalog
      .threadsOf(target.projectId)
      .filter((thread) => (thread.worktreePath ?? undefined) === target.worktreePath)
    return Object.fromEntries(threads.map(({ id }) => [id, summary]))
  }
}

function refOf({ projectId, worktreePath }: GitTarget) {
  return { projectId, ...(worktreePath !== undefined && { worktreePath }) }
}
