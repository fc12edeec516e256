import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import {
  decodeInventoryCursor,
  decodeProjectListCursor,
  decodeThreadListCursor,
  encodeInventoryCursor,
  encodeProjectListCursor,
  encodeThreadListCursor,
  type ThreadListOrder,
} from '../../renderer/contracts/wire/cursors.ts'
import { HostError } from '../http/hostError.ts'
import type { SqlValue, Store } from './openStore.ts'

/*
 * Pages through the lists of threads and projects. A cursor holds the position after which the next page
 * starts, not an offset, so that rows added or removed meanwhile cause no gaps or duplicates.
 */

export type PageRequest = { limit: number; cursor: string | null; maxBytes?: number }
export type ListPage<T> = { rows: T[]; nextCursor: string | null }
export type InventoryPage<T> = ListPage<T> & { frontier: string }

type Row = { number: number; id: string; position: number; record: string }

export function readThreadPage(store: Store, order: ThreadListOrder, request: PageRequest): ListPage<Thread> {
  const after = readCursor(request.cursor, 'thread', (cursor) => {
    const decoded = decodeThreadListCursor(cursor)
    return decoded.order === order ? decoded : undefined
  })
  const columns = 'number, id, position, record'
  let rows: Row[]
  if (order === 'manual') {
    const place = after?.order === 'manual' ? after.sortOrder : -Number.MAX_SAFE_INTEGER
    rows = store
      .prepare(`SELECT ${columns} FROM threads WHERE (position, id) > (?, ?) ORDER BY position, id LIMIT ?`)
      .all<Row>(place, after?.id ?? '', request.limit + 1)
  } else {
    const column = order === 'updated' ? 'updated_at' : 'created_at'
    const time =
      after?.order === 'updated' ? after.updatedAt : after?.order === 'created' ? after.createdAt : '~'
    rows = store
      .prepare(
        `SELECT ${columns} FROM threads WHERE (${column}, id) < (?, ?) ORDER BY ${column} DESC, id DESC LIMIT ?`,
      )
      .all<Row>(time, after?.id ?? '', request.limit + 1)
  }
  return toPage<Thread>(rows, request, ({ id, position }, thread) =>
    encodeThreadListCursor(
      order === 'manual'
        ? { order, id, sortOrder: position }
        : order === 'updated'
          ? { order, id, updatedAt: thread.updatedAt }
          : { order, id, createdAt: thread.createdAt },
    ),
  )
}

export function readProjectPage(store: Store, request: PageRequest): ListPage<Project> {
  const after = readCursor(request.cursor, 'project', decodeProjectListCursor)
  const rows = store
    .prepare(
      'SELECT number, id, position, record FROM projects WHERE (position, id) > (?, ?) ORDER BY position, id LIMIT ?',
    )
    .all<Row>(after?.sortOrder ?? -Number.MAX_SAFE_INTEGER, after?.id ?? '', request.limit + 1)
  return toPage<Project>(rows, request, ({ id, position }) =>
    encodeProjectListCursor({ id, sortOrder: position }),
  )
}

/** Pages through all rows in order of creation, up to the newest one at the time of the first page. */
export function readInventoryPage<T>(
  store: Store,
  kind: 'thread' | 'project',
  request: PageRequest,
): InventoryPage<T> {
  const table = kind === 'thread' ? 'threads' : 'projects'
  const after = readCursor(request.cursor, kind, (cursor) => decodeInventoryCursor(kind, cursor))
  const newest = () =>
    store.prepare(`SELECT coalesce(max(number), 0) AS number FROM ${table}`).get<{ number: number }>()!.number
  const frontier = after?.frontier ?? String(newest())
  const bounds: SqlValue[] = [Number(after?.id ?? 0), Number(frontier), request.limit + 1]
  if (bounds.some((bound) => !Number.isSafeInteger(bound))) throw invalidCursor(kind)
  const rows = store
    .prepare(
      `SELECT number, id, position, record FROM ${table} WHERE number > ? AND number <= ? ORDER BY number LIMIT ?`,
    )
    .all<Row>(...bounds)
  const page = toPage<T>(rows, request, ({ number }) =>
    encodeInventoryCursor(kind, { id: String(number), frontier }),
  )
  return { ...page, frontier }
}

/** Expects one row more than the page holds, which shows whether there is a next page. */
function toPage<T>(
  rows: readonly Row[],
  { limit, maxBytes = Number.POSITIVE_INFINITY }: PageRequest,
  cursorAfter: (row: Row, record: T) => string,
): ListPage<T> {
  const records: T[] = []
  let size = 0
  for (const row of rows) {
    size += Buffer.byteLength(row.record)
    // Always include at least one row, even if it exceeds the limit: otherwise the
    // client would never get past it.
    if (records.length === limit || (records.length > 0 && size > maxBytes)) break
    records.push(JSON.parse(row.record) as T)
  }
  const isLast = records.length === rows.length
  return {
    rows: records,
    nextCursor: isLast ? null : cursorAfter(rows[records.length - 1]!, records.at(-1)!),
  }
}

function readCursor<T>(
  cursor: string | null,
  kind: 'thread' | 'project',
  decode: (cursor: string) => T | undefined,
): T | undefined {
  if (cursor === null) return undefined
  let decoded: T | undefined
  try {
    decoded = decode(cursor)
  } catch {
    // An undecodable cursor is handled like any invalid one: the client must start again at the first page.
    decoded = undefined
  }
  if (!decoded) throw invalidCursor(kind)
  return decoded
}

function invalidCursor(kind: 'thread' | 'project'): HostError {
  return new HostError(400, `invalid_${kind}_cursor`, 'The list changed. Read it again from the start.')
}
