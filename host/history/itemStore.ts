import type {
  HostRuntimeItem,
  RuntimePayload,
} from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { SqlValue, Store } from '../store/openStore.ts'
import { isToolCall } from './isToolCall.ts'
import { shortenStream, STREAM_LIMIT } from './shortenStream.ts'

/** An item with its position in the thread. */
export type PlacedItem = { item: HostRuntimeItem; position: number; size: number }

/**
 * The items of all conversations. Text that is still growing is stored in parts, one for each write, and
 * joined when the item is complete. Rewriting the whole text for every word would take quadratic time.
 */
export type ItemStore = {
  start(threadId: string, item: NewItem): void
  update(threadId: string, itemId: string, payload: RuntimePayload): void
  complete(threadId: string, itemId: string, payload?: RuntimePayload): void
  append(threadId: string, itemId: string, stream: string, text: string, replace: boolean): void
  remove(threadId: string, itemIds: readonly string[]): void
  removeAll(threadId: string): void
  /** Copies complete items up to a position. */
  copy(fromThreadId: string, toThreadId: string, throughPosition: number): void
  get(threadId: string, itemId: string): PlacedItem | undefined
  /** Returns the items before this position, or all items, newest first. */
  backwards(threadId: string, before?: number): Iterable<PlacedItem>
  newest(threadId: string): string | undefined
  /** Returns the newest item of this type, except those of sub-agents. */
  latestOf(threadId: string, type: string): PlacedItem | undefined
  /** Returns the user's first message. Messages from an agent to its sub-agents don't count. */
  firstRequest(threadId: string): HostRuntimeItem | undefined
  /** Returns all items of this type, oldest first. */
  allOf(threadId: string, type: string): PlacedItem[]
  /** Returns all calls of this tool, oldest first. */
  callsOf(threadId: string, tool: string): PlacedItem[]
  /** Returns the ids of items that aren't complete. */
  unfinished(threadId: string): string[]
}

export type NewItem = { id: string; type: string; payload: RuntimePayload; parentItemId?: string }

type Row = {
  key: number
  position: number
  id: string
  type: string
  state: HostRuntimeItem['state']
  parent_item_id: string | null
  payload: string
  streams: string
  started_at: number | null
}

const BATCH = 64

export function createItemStore(store: Store): ItemStore {
  const columns = 'key, position, id, type, state, parent_item_id, payload, streams, started_at'
  const byId = store.prepare(`SELECT ${columns} FROM items WHERE thread_id = ? AND id = ?`)
  const older = store.prepare(
    `SELECT ${columns} FROM items WHERE thread_id = ? AND position < ? ORDER BY position DESC LIMIT ${BATCH}`,
  )
  const latest = store.prepare(
    `SELECT ${columns} FROM items WHERE thread_id = ? AND type = ? AND parent_item_id IS NULL
    ORDER BY position DESC LIMIT 1`,
  )
  const ofType = store.prepare(
    `SELECT ${columns} FROM items WHERE thread_id = ? AND type = ? ORDER BY position`,
  )
  // Filter in the database, because there may be thousands of long calls of other tools.
  const ofTool = store.prepare(
    `SELECT ${columns} FROM items WHERE thread_id = ? AND type = 'tool_call' AND instr(payload, ?) ORDER BY position`,
  )
  const request = store.prepare(`
    SELECT ${columns} FROM items WHERE thread_id = ? AND type = 'user_message' AND parent_item_id IS NULL
    ORDER BY position LIMIT 1`)
  const newest = store.prepare('SELECT id FROM items WHERE thread_id = ? ORDER BY position DESC LIMIT 1')
  const open = store.prepare("SELECT id FROM items WHERE thread_id = ? AND state <> 'completed'")
  const insert = store.prepare(`
    INSERT INTO items (thread_id, id, type, state, parent_item_id, payload, started_at, position)
    VALUES (?, ?, ?, 'started', ?, ?, ?, (SELECT coalesce(max(position) + 1, 0) FROM items WHERE thread_id = ?))
    ON CONFLICT (thread_id, id) DO NOTHING`)
  const noteCall = store.prepare(`
    INSERT INTO call_ends SELECT key, thread_id, 9e999 FROM items WHERE thread_id = ? AND id = ?
    ON CONFLICT DO NOTHING`)
  const write = store.prepare('UPDATE items SET state = ?, payload = ?, streams = ? WHERE key = ?')
  const begin = store.prepare('UPDATE items SET started_at = ? WHERE key = ?')
  const end = store.prepare('UPDATE call_ends SET ended_at = min(ended_at, ?) WHERE item = ?')
  const parts = store.prepare('SELECT stream, text FROM stream_parts WHERE item = ? ORDER BY key')
  const addPart = store.prepare('INSERT INTO stream_parts (item, stream, text) VALUES (?, ?, ?)')
  const dropParts = store.prepare('DELETE FROM stream_parts WHERE item = ?')
  const dropStream = store.prepare('DELETE FROM stream_parts WHERE item = ? AND stream = ?')
  const drop = store.prepare('DELETE FROM items WHERE thread_id = ? AND id = ?')
  const dropAll = store.prepare('DELETE FROM items WHERE thread_id = ?')

  const copy = store.prepare(`
    INSERT INTO items (thread_id, position, id, type, state, parent_item_id, payload, streams)
    SELECT ?, position, id, type, state, parent_item_id, payload, streams FROM items
    WHERE thread_id = ? AND position <= ? AND state = 'completed'`)

  /**
   * The length of each text that an agent is still writing, so that texts that are too long can be shortened.
   * After a restart of the host, the lengths count from zero, which at worst stores more text than needed.
   */
  const growing = new Map<string, number>()

  const find = (threadId: string, itemId: string) => byId.get<Row>(threadId, itemId)

  function readStreams(row: Row): Record<string, string> {
    const streams = JSON.parse(row.streams) as Record<string, string>
    for (const { stream, text } of parts.all<{ stream: string; text: string }>(row.key)) {
      streams[stream] = (streams[stream] ?? '') + (JSON.parse(text) as string)
    }
    for (const [name, text] of Object.entries(streams)) streams[name] = shortenStream(text)
    return streams
  }

  function dropText(row: Row, stream: string): void {
    dropStream.run(row.key, stream)
    const { [stream]: _dropped, ...others } = JSON.parse(row.streams) as Record<string, string>
    write.run(row.state, row.payload, JSON.stringify(others), row.key)
  }

  function placed(row: Row): PlacedItem {
    const streams = readStreams(row)
    const item: HostRuntimeItem = {
      id: row.id,
      type: row.type,
      state: row.state,
      payload: JSON.parse(row.payload) as RuntimePayload,
      streams,
      ...(row.parent_item_id && { parentItemId: row.parent_item_id }),
      ...(row.type === 'tool_call' &&
        row.state !== 'completed' &&
        row.started_at !== null && { startedAt: row.started_at }),
    }
    const size = Object.values(streams).reduce((sum, text) => sum + text.length, row.payload.length + 200)
    return { item, position: row.position, size }
  }

  const merged = (row: Row, payload: RuntimePayload | undefined) =>
    payload ? JSON.stringify({ ...(JSON.parse(row.payload) as RuntimePayload), ...payload }) : row.payload

  return {
    start(threadId, { id, type, payload, parentItemId }) {
      insert.run(threadId, id, type, parentItemId || null, JSON.stringify(payload), Date.now(), threadId)
      if (isToolCall(type)) noteCall.run(threadId, id)
    },
    update(threadId, itemId, payload) {
      const row = find(threadId, itemId)
      if (!row) return
      write.run(row.state === 'completed' ? row.state : 'updated', merged(row, payload), row.streams, row.key)
      // The user has answered whether the agent may make this call, so it only starts now.
      if (payload.isUnanswered === false) begin.run(Date.now(), row.key)
    },
    complete(threadId, itemId, payload) {
      const row = find(threadId, itemId)
      if (!row) return
      const streams = readStreams(row)
      // Agents start thoughts that they then leave empty, so remove these.
      if (row.type === 'reasoning' && !streams.reasoning_text?.trim()) return void drop.run(threadId, itemId)
      write.run('completed', merged(row, payload), JSON.stringify(streams), row.key)
      end.run(Date.now(), row.key)
      dropParts.run(row.key)
      for (const stream of Object.keys(streams)) growing.delete(`${row.key} ${stream}`)
    },
    append(threadId, itemId, stream, text, replace) {
      const row = find(threadId, itemId)
      if (!row) return
      if (replace) dropText(row, stream)
      addPart.run(row.key, stream, JSON.stringify(text))
      const place = `${row.key} ${stream}`
      let length = text.length + (replace ? 0 : (growing.get(place) ?? 0))
      if (length > STREAM_LIMIT) {
        const grown = find(threadId, itemId)!
        const shortened = readStreams(grown)[stream] ?? ''
        dropText(grown, stream)
        addPart.run(row.key, stream, JSON.stringify(shortened))
        length = shortened.length
      }
      growing.set(place, length)
    },
    remove: (threadId, itemIds) => itemIds.forEach((itemId) => drop.run(threadId, itemId)),
    removeAll: (threadId) => void dropAll.run(threadId),
    copy: (from, to, throughPosition) => void copy.run(to, from, throughPosition),
    get(threadId, itemId) {
      const row = find(threadId, itemId)
      return row && placed(row)
    },
    *backwards(threadId, before = Number.MAX_SAFE_INTEGER) {
      let position: SqlValue = before
      while (true) {
        const rows: Row[] = older.all<Row>(threadId, position)
        for (const row of rows) yield placed(row)
        if (rows.length < BATCH) return
        position = rows.at(-1)!.position
      }
    },
    newest: (threadId) => newest.get<{ id: string }>(threadId)?.id,
    allOf: (threadId, type) => ofType.all<Row>(threadId, type).map(placed),
    callsOf: (threadId, tool) => ofTool.all<Row>(threadId, `"name":${JSON.stringify(tool)}`).map(placed),
    unfinished: (threadId) => open.all<{ id: string }>(threadId).map(({ id }) => id),
    firstRequest(threadId) {
      const row = request.get<Row>(threadId)
      return row && placed(row).item
    },
    latestOf(threadId, type) {
      const row = latest.get<Row>(threadId, type)
      return row && placed(row)
    },
  }
}
