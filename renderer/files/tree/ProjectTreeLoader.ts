import type { ProjectTreeEntry } from '../../contracts/records/projects/projectFile.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useProjectTreeStore } from '../../state/files/useProjectTreeStore.ts'
import { isNotFoundError } from './isNotFoundError.ts'

/** Several changes within this time cause a single reload. */
const RELOAD_DELAY_MS = 275

export type FolderSource = {
  list: (path: string) => Promise<ProjectTreeEntry[]>
  /** Drops running requests, because their answers may be older than a change. */
  forgetRequests: () => void
}

/** Keeps the store's folder listings up to date while one of the tree's views is visible. */
export class ProjectTreeLoader {
  readonly generation = useProjectTreeStore.getState().generation
  disposed = false

  readonly #source: FolderSource
  /** The views that use this loader, and whether each is visible. */
  readonly #owners = new Map<object, boolean>()
  readonly #pending = new Set<string>()
  readonly #marked = new Set<string>()
  #refreshToken: number
  /** Incremented to ignore all listings that were requested before. */
  #epoch = 0
  #isStale = true
  #timer: ReturnType<typeof setTimeout> | undefined
  #running: Promise<void> | undefined

  constructor(source: FolderSource, refreshToken: number) {
    this.#source = source
    this.#refreshToken = refreshToken
  }

  update(owner: object, refreshToken: number, isVisible: boolean): void {
    const wasActive = this.#isActive
    this.#owners.set(owner, isVisible)
    if (refreshToken !== this.#refreshToken) {
      this.#refreshToken = refreshToken
      if (wasActive && this.#isActive && !this.#isStale) this.#reloadSoon()
      this.#isStale = true
    }
    if (!this.#isActive) this.#rest()
    else if (!wasActive) void this.#pump()
  }

  release(owner: object): void {
    this.#owners.delete(owner)
    if (!this.#isActive) this.#rest()
    // Wait for the end of the current task. A view that is only being remounted has registered again by then,
    // so its folders aren't loaded again.
    queueMicrotask(() => {
      if (this.#owners.size === 0) this.dispose()
      else if (!this.#isActive) this.#isStale = true
    })
  }

  load(paths: readonly string[]): Promise<void> {
    if (paths.some((path) => this.#marked.has(path))) {
      this.invalidatePendingLoads()
      this.#queue(this.#marked)
    }
    this.#queue(paths)
    // If a reload of all folders is scheduled, run it now. If only `paths` were reloaded, an entry that was
    // moved into one of them would also remain in its old folder for a moment.
    this.#cancelTimer()
    return this.#pump()
  }

  refresh(): Promise<void> {
    this.invalidatePendingLoads()
    this.#cancelTimer()
    this.#queueKnownFolders()
    return this.#pump()
  }

  invalidatePendingLoads(): void {
    this.#epoch += 1
    this.#source.forgetRequests()
  }

  dispose(): void {
    this.#cancelTimer()
    this.#clearMarks()
    this.disposed = true
  }

  get #isCurrent(): boolean {
    return !this.disposed && this.generation === useProjectTreeStore.getState().generation
  }

  get #isActive(): boolean {
    return this.#isCurrent && [...this.#owners.values()].includes(true)
  }

  get #hasWork(): boolean {
    return this.#isActive && (this.#pending.size > 0 || (this.#isStale && !this.#timer))
  }

  #pump(): Promise<void> {
    if (this.#hasWork) this.#running ??= this.#loadAll()
    return this.#running ?? Promise.resolve()
  }

  async #loadAll(): Promise<void> {
    while (this.#hasWork) {
      if (this.#isStale && !this.#timer) this.#queueKnownFolders()
      const batch = [...this.#pending]
      this.#pending.clear()
      await this.#loadBatch(batch)
    }
    this.#running = undefined
    if (this.#isActive && !this.#isStale) useProjectTreeStore.getState().forgetUnlistedPath()
    if (!this.#isActive || !this.#isStale) this.#clearMarks()
  }

  async #loadBatch(paths: string[]): Promise<void> {
    const epoch = this.#epoch
    const tree = useProjectTreeStore.getState()
    for (const path of paths) {
      this.#marked.add(path)
      tree.setLoading(path, true)
    }
    const results = await Promise.allSettled(paths.map((path) => this.#list(path)))
    if (!this.#isCurrent || epoch !== this.#epoch) return
    const listings = results.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : []))
    if (listings.length > 0) tree.setDirectoryEntries(Object.fromEntries(listings))
    for (const result of results) if (result.status === 'rejected') showFailure(result.reason)
  }

  async #list(path: string): Promise<[string, ProjectTreeEntry[]]> {
    try {
      return [path, await this.#source.list(path)]
    } catch (error) {
      if (path !== '' && isNotFoundError(error)) return [path, []]
      throw error
    }
  }

  #queueKnownFolders(): void {
    const { directoryEntries, expandedPaths } = useProjectTreeStore.getState()
    const expanded = Object.keys(expandedPaths).filter((path) => expandedPaths[path])
    this.#isStale = false
    this.#queue(['', ...Object.keys(directoryEntries), ...expanded, ...this.#marked])
  }

  #queue(paths: Iterable<string>): void {
    for (const path of paths) this.#pending.add(path)
  }

  #reloadSoon(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      void this.#pump()
    }, RELOAD_DELAY_MS)
  }

  #rest(): void {
    this.#cancelTimer()
    if (!this.#running) this.#clearMarks()
  }

  #cancelTimer(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }

  #clearMarks(): void {
    if (this.#isCurrent) useProjectTreeStore.getState().clearLoadingFor([...this.#marked])
    this.#marked.clear()
  }
}
