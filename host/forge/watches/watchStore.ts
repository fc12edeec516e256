import type { PrWatch } from '../../../renderer/contracts/records/automation/prWatch.ts'
import type { Store } from '../../store/openStore.ts'

/** A standing order with what the host has done about it. Clients are told the order alone. */
export type StoredWatch = {
  watch: PrWatch
  head?: {
    sha: string
    /** When this host first saw it. */
    seenAt: number
    /** Why threads were started on it. Each cause gets one. */
    handled: string[]
    /** The forge was asked to merge it. It may have put it into its merge queue, and taken it out again. */
    wasQueued?: boolean
  }
  /** Whether an agent was changing the branch at the last look. */
  wasInUse?: boolean | undefined
  /**
   * By cause, whether the user wrote a reply that stands under the name which agents use too. Absent before the first
   * look.
   */
  ownReplies?: Readonly<Record<string, boolean>>
  /** What had been said in the conversation before the first look. It may have been dealt with long ago. */
  oldRemarks?: readonly string[]
  /** The same on lines that have changed since. Older records lack it. */
  oldThreads?: readonly string[]
  /** Of the last thread. What goes wrong on the way to the forge is told as long as it lasts. */
  fixError?: string | undefined
  /** How often in a row agents were sent to mend checks that have not all passed since. */
  checkFixes?: number
  /** How often agents were sent to answer others since the user last took part. */
  commentFixes?: number
  /** No agent is sent before that time: so many in a row could not work. Whether one of them has left a thread in sight. */
  rest?: { until: number; tries: number; isShown?: boolean } | undefined
  /** By cause, why the agent that was sent for it did not end its work. The forge may not know that it is still open. */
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
