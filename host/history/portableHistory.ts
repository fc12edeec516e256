import { createReadStream, createWriteStream } from 'node:fs'
import { createInterface } from 'node:readline'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import * as z from 'zod'
import type { Store } from '../store/openStore.ts'

/*
 * A conversation as a file. Each line has one row: first the complete items, then the turns. Items are
 * written one by one, as they are stored, because a long conversation with images takes up much memory.
 */

const ItemRowSchema = z.tuple([
  z.literal('item'),
  z.int(),
  z.string().min(1),
  z.string().min(1),
  z.string().nullable(),
  z.string(),
  z.string(),
])
const TurnRowSchema = z.tuple([z.literal('turn'), z.string(), z.string(), z.string().nullable()])
const RowSchema = z.union([ItemRowSchema, TurnRowSchema])

/** How long each turn has waited for the user, and whether the user has stopped it. */
type TurnDetails = { waitedMs: number[]; wereStopped: boolean[] }

/**
 * Writes a conversation to a file. `rewrite` may change the contents of each item, which it gets as JSON.
 * Returns what earlier versions don't know about turns, because they refuse rows with additional values.
 */
export async function writeHistoryFile(
  store: Store,
  threadId: string,
  file: string,
  rewrite: (text: string) => string,
): Promise<TurnDetails> {
  const details = { waitedMs: [], wereStopped: [] }
  const lines = historyLines(store, threadId, rewrite, details)
  await pipeline(Readable.from(lines), createWriteStream(file, { mode: 0o600 }))
  return details
}

function* historyLines(
  store: Store,
  threadId: string,
  rewrite: (text: string) => string,
  details: TurnDetails,
): Generator<string> {
  const next = store.prepare(`
    SELECT position, id, type, parent_item_id, payload, streams FROM items
    WHERE thread_id = ? AND position > ? AND state = 'completed' ORDER BY position LIMIT 1`)
  type Item = Record<'id' | 'type' | 'parent_item_id' | 'payload' | 'streams', string> & { position: number }
  for (let position = -1; ;) {
    const row = next.get<Item>(threadId, position)
    if (!row) break
    position = row.position
    const { id, type, parent_item_id: parent, payload, streams } = row
    yield toLine(['item', position, id, type, parent, rewrite(payload), rewrite(streams)])
  }
  const turns = store.prepare(`
    SELECT started_at, ended_at, anchor_item_id, waited_ms, was_stopped FROM completed_turns WHERE thread_id = ? ORDER BY key`)
  type Turn = Record<'started_at' | 'ended_at' | 'anchor_item_id', string | null> &
    Record<'waited_ms' | 'was_stopped', number>
  for (const turn of turns.all<Turn>(threadId)) {
    // Earlier versions stored a negative time if the clock was set back.
    details.waitedMs.push(Math.max(0, turn.waited_ms))
    details.wereStopped.push(turn.was_stopped === 1)
    yield toLine(['turn', turn.started_at, turn.ended_at, turn.anchor_item_id])
  }
}

/** Escapes two separators that are valid in JSON, but end a line in some versions of Node. */
const toLine = (row: unknown) =>
  `${JSON.stringify(row).replace(/[\u2028\u2029]/g, (separator) => (separator === '\u2028' ? '\\u2028' : '\\u2029'))}\n`

/** Reads the whole file first, so that `insert` can write everything in one transaction. */
export async function readHistoryFile(
  file: string,
  { rewrite, waitedMs, wereStopped }: TurnDetails & { rewrite: (text: string) => string },
): Promise<{ lastItemId: string | undefined; insert(store: Store, threadId: string): void }> {
  const rows: z.infer<typeof RowSchema>[] = []
  let lastItemId: string | undefined
  for await (const line of createInterface({ input: createReadStream(file, 'utf8'), crlfDelay: Infinity })) {
    const row = RowSchema.parse(JSON.parse(line))
    if (row[0] === 'item') {
      lastItemId = row[2]
      row[5] = checkRecord(rewrite(row[5]))
      row[6] = checkRecord(rewrite(row[6]))
    }
    rows.push(row)
  }
  return {
    lastItemId,
    insert(store, threadId) {
      const addItem = store.prepare(`
        INSERT INTO items (thread_id, position, id, type, parent_item_id, payload, streams, state)
        VALUES (?, ?, ?, ?, ?, ?, ?, 'completed')`)
      const addTurn = store.prepare(
        'INSERT INTO completed_turns (thread_id, started_at, ended_at, anchor_item_id, waited_ms, was_stopped) VALUES (?, ?, ?, ?, ?, ?)',
      )
      let turns = 0
      for (const [kind, ...values] of rows) {
        if (kind === 'item') addItem.run(threadId, ...values)
        else {
          addTurn.run(threadId, ...values, waitedMs[turns] ?? 0, wereStopped[turns] ? 1 : 0)
          turns += 1
        }
      }
    },
  }
}

function checkRecord(text: string): string {
  z.record(z.string(), z.unknown()).parse(JSON.parse(text))
  return text
}
