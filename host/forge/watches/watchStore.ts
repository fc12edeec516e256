import type { PrWatch } from '../../../renderer/contracts/records/automation/prWatch.ts'
import type { Store } from '../../store/openStore.ts'

/** A watched pull request with its history. Clients only get `watch`. */
export type StoredWatch = {
  watch: PrWatch
  head?: {
    sha: string
    /** When this host first saw the commit. */
    seenAt: number
    /**
     * Why agents were already started: the failed checks of this commit, and comments, including those
     * handled on earlier commits. Each is handled once.
     */
    handled: string[]
    /** Whether the forge was asked to merge this commit. Its merge queue may have rejected it since. */
    wasQueued?: boolean
  }
  /** Whether an agent was working on the branch at the last check. */
  wasInUse?: boolean | undefined
  /**
   * For each reply under the user's account, whether the user wrote it rather than an agent.
   * Missing before the first check.
   */
  ownReplies?: Readonly<Record<string, boolean>>
  /**
   * Ids of comments in the conversation and in reviews that are older than the watcher's first check. They
   * may have been dealt with long ago.
   */
  oldRemarks?: readonly string[]
  /**
   * Ids of the last comments in review threads whose lines had already changed when the pull request was
   * first checked. These comments may have been dealt with. Missing in records of earlier versions.
   */
  oldThreads?: readonly string[]
  /**
   * The error of the last attempt to fix the pull request. Errors in reaching the forge aren't stored here,
   * because they are only shown as long as they last.
   */
  fixError?: string | undefined
  /**
   * How many agents in a row have tried to fix failed checks. The count starts again once all checks have
   * passed or the user has pushed.
   */
  checkFixes?: number
  /** How many times agents have answered comments since the user last replied or pushed. */
  commentFixes?: number
  /**
   * After an agent couldn't work, no new one is started before `until`. `tries` counts such agents in a row.
   * `isShown` is set once a failed thread is visible to the user, so that later ones can be hidden.
   */
  rest?: { until: number; tries: number; isShown?: boolean } | undefined
  /**
   * Why agents didn't finish their work, keyed by the reasons for which they were started, as in `handled`.
   * Stored here, because the forge may not show that the work is still open.
   */
  failures?: Readonly<Record<string, string>>
}

export type WatchStore = ReturnType<typeof createWatchStore>

export function createWatchStore(store: Store) {
  const read = (condition: string, ...values: (string | number)[]) =>
    store
      .prepare(`SELECT record FROM pr_watches ${condition}`)
      .all<{ record: string }>(...values)
      .map(({ record }) => JSON.parse(record) as StoredWatch)
  return {
    all: () => read('ORDER BY rowid'),
    find: (projectId: string, prNumber: number) =>
      read('WHERE project_id = ? AND pr_number = ?', projectId, prNumber).at(0),
    save(stored: StoredWatch): void {
      const { projectId, prNumber } = stored.watch
      store
        .prepare(
          `INSERT INTO pr_watches (project_id, pr_number, record) VALUES (?, ?, ?)
            ON CONFLICT (project_id, pr_number) DO UPDATE SET record = excluded.record`,
        )
        .run(projectId, prNumber, JSON.stringify(stored))
    },
    remove(projectId: string, prNumber: number): void {
      store.prepare('DELETE FROM pr_watches WHERE project_id = ? AND pr_number = ?').run(projectId, prNumber)
    },
  }
}
