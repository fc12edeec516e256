import type { GitStatusEntry } from '../../renderer/contracts/records/git/gitStatus.ts'
import type { HostLog } from '../hostContext.ts'
import type { GitTarget } from './gitWatches.ts'
import { readStatus } from './readStatus.ts'
import { watchCheckout, type CheckoutChange } from './watchCheckout.ts'

/** A build or a checkout changes many files at once; one look afterwards is enough. */
const QUIET_MS = 250

export type CheckoutNews = { status: GitStatusEntry; changes: ReadonlySet<CheckoutChange> }

/** One folder whose state is read anew whenever something changes there. */
export class WatchedCheckout {
  readonly target: GitTarget
  /** As last told. */
  status: GitStatusEntry | undefined
  readonly #tell: (news: CheckoutNews) => Promise<void>
  readonly #log: HostLog
  readonly #watcher: Promise<{ close(): Promise<void> } | undefined>
  readonly #changes = new Set<CheckoutChange>()
  #timer: NodeJS.Timeout | undefined
  #isReading = false
  #isClosed = false

  constructor(target: GitTarget, log: HostLog, tell: (news: CheckoutNews) => Promise<void>) {
    this.target = target
    this.#log = log
    this.#tell = tell
    const { folder, worktreePath } = target
    this.#watcher = watchCheckout(folder, {
      withBranches: worktreePath === undefined,
      changed: (what) => this.changed(what),
      failed: (reason) => log('git', `Not all changes in ${folder} will be noticed: ${reason}`),
    }).catch((error: Error) => {
      log('git', `${folder} can't be watched: ${error.message}`)
      return undefined
    })
    this.changed('branches')
  }

  changed(what: CheckoutChange): void {
    this.#changes.add(what)
    if (!this.#isReading) this.#schedule(QUIET_MS)
  }

  async close(): Promise<void> {
    this.#isClosed = true
    clearTimeout(this.#timer)
    await (await this.#watcher)?.close()
  }

  #schedule(delay: number): void {
    if (this.#isClosed) return
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      this.#read().catch((error: Error) => this.#log('git', error.message))
    }, delay)
  }

  async #read(): Promise<void> {
    const changes = new Set(this.#changes)
    this.#changes.clear()
    this.#isReading = true
    const began = performance.now()
    try {
      const status = await readStatus(this.target.folder)
      if (!this.#isClosed) await this.#tell({ status, changes })
    } finally {
      this.#isReading = false
      // In a large repository that never rests, git would else run all the time.
      if (this.#changes.size > 0) this.#schedule(Math.max(QUIET_MS, 3 * (performance.now() - began)))
    }
  }
}
