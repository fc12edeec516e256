import { setTimeout as wait } from 'node:timers/promises'
import { isSameData } from '../../renderer/contracts/helpers/isSameData.ts'
import type { GitStatusEntry } from '../../renderer/contracts/records/git/gitStatus.ts'
import type { HostLog } from '../hostContext.ts'
import type { GitTarget } from './gitWatches.ts'
import { HeldAnswers } from './heldAnswers.ts'
import { watchCheckout, type CheckoutChange, type CheckoutWatch, type FileChange } from './watchCheckout.ts'

/** Builds and checkouts change many files at once, so the status is only read after a pause. */
const QUIET_MS = 250
/**
 * How long the first read of the status waits for the file watcher. A status that is read before the watcher
 * has started may have to be read again.
 */
const FIRST_LOOK_MS = 1_500
/**
 * How often to read the status of a folder if the file watcher may miss changes. This happens because systems
 * limit the number of watched folders, and editors use many of them.
 */
const LOOK_ANYWAY_MS = 10_000
/** Matches network folders and folders inside WSL, which report no changes. */
const IS_ELSEWHERE = /^\\\\/

export type CheckoutNews = { status: GitStatusEntry; changes: ReadonlySet<CheckoutChange> }

type Options = {
  log: HostLog
  readStatus(folder: string): Promise<GitStatusEntry>
  ignoredFolders(folder: string, answers: HeldAnswers | undefined): Promise<string[]>
  tell(news: CheckoutNews): Promise<void>
  fileChanged?(path: string, how: FileChange): void
}

/** A folder whose Git status is read again whenever something changes there. */
export class WatchedCheckout {
  readonly target: GitTarget
  /** The status that was last sent to clients. */
  status: GitStatusEntry | undefined
  /**
   * Caches what Git has reported about this checkout. Undefined if the file watcher may miss changes, so that
   * nothing is cached.
   */
  answers: HeldAnswers | undefined
  /** Resolves when the file watcher has started, or after a moment if that takes too long. */
  readonly begun: Promise<unknown>
  readonly #options: Options
  readonly #watch: Promise<CheckoutWatch | undefined>
  readonly #changes = new Set<CheckoutChange>()
  #timer: NodeJS.Timeout | undefined
  #nextLook: NodeJS.Timeout | undefined
  /** Initially true, so that changes don't trigger a read before the first one is due. */
  #isReading = true
  #isClosed = false
  #lastFault: string | undefined

  constructor(target: GitTarget, options: Options) {
    this.target = target
    this.#options = options
    const { folder, worktreePath } = target
    const fail = (sentence: string) => {
      this.answers = undefined
      options.log('git', sentence)
      this.#lookAnyway()
    }
    if (!IS_ELSEWHERE.test(folder)) this.answers = new HeldAnswers()
    this.#watch = watchCheckout(folder, {
      withBranches: worktreePath === undefined,
      ignoredFolders: () => options.ignoredFolders(folder, this.answers),
      changed: (what, at) => this.changed(what, at),
      fileChanged: options.fileChanged,
      failed: (reason) => fail(`Not all changes in ${folder} will be noticed: ${reason}`),
    }).catch((error: Error) => {
      fail(`${folder} can't be watched: ${error.message}`)
      return undefined
    })
    this.begun = Promise.race([this.#begin(), wait(FIRST_LOOK_MS, undefined, { ref: false })])
    this.#changes.add('branches')
    void this.begun.then(() => {
      this.#isReading = false
      this.#schedule(0)
    })
  }

  changed(what: CheckoutChange, at?: number): void {
    this.answers?.changed(what, at)
    this.#changes.add(what)
    if (!this.#isReading) this.#schedule(QUIET_MS)
  }

  async close(): Promise<void> {
    this.#isClosed = true
    clearTimeout(this.#timer)
    clearTimeout(this.#nextLook)
    await (await this.#watch)?.close()
  }

  async #begin(): Promise<void> {
    const watch = await this.#watch
    await watch?.complete
    if (!this.answers || !watch) return
    this.answers.isWatched = watch.seesCommits
    this.answers.missesFiles = () => watch.hasSubmodules
  }

  #schedule(delay: number): void {
    if (this.#isClosed) return
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      this.#read().catch(({ message }: Error) => {
        // Log a repeated error only once, since a disk may be unreachable for days.
        if (message !== this.#lastFault) this.#options.log('git', message)
        this.#lastFault = message
      })
    }, delay)
  }

  #lookAnyway(tookMs = 0): void {
    clearTimeout(this.#nextLook)
    if (this.answers || this.#isClosed) return
    this.#nextLook = setTimeout(() => this.#schedule(0), Math.max(LOOK_ANYWAY_MS, 20 * tookMs))
  }

  async #read(): Promise<void> {
    const changes = new Set(this.#changes)
    this.#changes.clear()
    this.#isReading = true
    const began = performance.now()
    try {
      const status = await this.#options.readStatus(this.target.folder)
      if (changes.size === 0 && !isSameData(status, this.status)) changes.add('files').add('git')
      if (!this.#isClosed) await this.#options.tell({ status, changes })
    } finally {
      this.#isReading = false
      this.#lookAnyway(performance.now() - began)
      // The longer the status takes, the longer to wait before reading it again. In a large repository that
      // changes constantly, Git would otherwise run all the time.
      if (this.#changes.size > 0) this.#schedule(Math.max(QUIET_MS, 3 * (performance.now() - began)))
    }
  }
}
