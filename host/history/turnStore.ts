import type { HostCompletedTurn } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { Store } from '../store/openStore.ts'

/** Stores when agents worked, and after which item of the conversation each time is shown. */
export type TurnStore = {
  add(threadId: string, turn: HostCompletedTurn): void
  /**
   * Returns a page of turns, oldest first. `nextCursor` leads to the page before it, or is null at the start
   * of the conversation.
   */
  page(
    threadId: string,
    limit: number,
    before?: number,
  ): { turns: HostCompletedTurn[]; nextCursor: number | null }
  removeAnchored(threadId: string, itemIds: ReadonlySet<string>): string[]
  removeAll(threadId: string): void
  /**
   * Copies the turns to a copy of the thread. Copy the thread's items first: turns without their items are
   * left out.
   */
  copy(fromThreadId: string, toThreadId: string): void
}

type Row = {
  key: number
  started_at: string
  ended_at: string
  anchor_item_id: string | null
  waited_ms: number
  was_stopped: number
}

export function createTurnStore(store: Store): TurnStore {
  const add = store.prepare(
    'INSERT INTO completed_turns (thread_id, started_at, ended_at, anchor_item_id, waited_ms, was_stopped) VALUES (?, ?, ?, ?, ?, ?)',
  )
  const older = store.prepare(
    'SELECT key, started_at, ended_at, anchor_item_id, waited_ms, was_stopped FROM completed_turns WHERE thread_id = ? AND key < ? ORDER BY key DESC LIMIT ?',
  )
  const drop = store.prepare('DELETE FROM completed_turns WHERE key = ?')
  const dropAll = store.prepare('DELETE FROM completed_turns WHERE thread_id = ?')
  const copy = store.prepare(`
    INSERT INTO completed_turns (thread_id, started_at, ended_at, anchor_item_id, waited_ms, was_stopped)
    SELECT ?1, started_at, ended_at, anchor_item_id, waited_ms, was_stopped FROM completed_turns
    WHERE thread_id = ?2 AND anchor_item_id IN (SELECT id FROM items WHERE thread_id = ?1) ORDER BY key`)
  return {
    copy: (from, to) => void copy.run(to, from),
    add: (threadId, { startedAt, endedAt, anchorItemId, waitedMs = 0, wasStopped }) =>
      void add.run(threadId, startedAt, endedAt, anchorItemId, waitedMs, wasStopped ? 1 : 0),
    page(threadId, limit, before = Number.MAX_SAFE_INTEGER) {
      const rows = older.all<Row>(threadId, before, limit + 1)
      const shown = rows.slice(0, limit)
      return {
        turns: shown
          .map((row) => ({
            startedAt: row.started_at,
            endedAt: row.ended_at,
            anchorItemId: row.anchor_item_id,
            ...(row.waited_ms > 0 && { waitedMs: row.waited_ms }),
            ...(row.was_stopped === 1 && { wasStopped: true as const }),
          }))
          .reverse(),
        nextCursor: rows.length > limit ? shown.at(-1)!.key : null,
      }
    },
    removeAnchored(threadId, itemIds) {
      const gone = older
        .all<Row>(threadId, Number.MAX_SAFE_INTEGER, -1)
        .filter((row) => row.anchor_item_id && itemIds.has(row.anchor_item_id))
      for (const row of gone) drop.run(row.key)
      return gone.map((row) => row.anchor_item_id!)
    },
    removeAll: (threadId) => void dropAll.run(threadId),
  }
}
