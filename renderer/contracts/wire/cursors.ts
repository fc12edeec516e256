import * as z from 'zod'
import { count, lazy, nonEmpty } from '../kit.ts'
import { CURSOR_PREFIXES } from './names.ts'

/*
 * The cursors (positions) in a host's lists. Only the host decides which entries follow a cursor. The client
 * decodes a cursor only to check that it fits the list that it is reading, and the order of that list.
 */

export type CursorListKind = 'thread' | 'project' | 'turns'

export class CursorDecodeError extends Error {
  override name = 'CursorDecodeError'
  readonly kind: CursorListKind

  constructor(kind: CursorListKind, options?: ErrorOptions) {
    super(`Invalid ${kind} list cursor.`, options)
    this.kind = kind
  }
}

const MAX_CURSOR_LENGTH = 4096

/** A position in the thread list: a thread, and the value by which the list is sorted. */
export type ThreadListCursor =
  | { order: 'manual'; id: string; sortOrder: number }
  | { order: 'updated'; id: string; updatedAt: string }
  | { order: 'created'; id: string; createdAt: string }
export type ThreadListOrder = ThreadListCursor['order']

export function encodeThreadListCursor(cursor: ThreadListCursor): string {
  switch (cursor.order) {
    case 'manual':
      return encodeOpaqueCursor(CURSOR_PREFIXES.threadManual, { i: cursor.id, s: cursor.sortOrder })
    case 'updated':
      return encodeOpaqueCursor(CURSOR_PREFIXES.threadUpdated, { i: cursor.id, u: cursor.updatedAt })
    case 'created':
      return encodeOpaqueCursor(CURSOR_PREFIXES.threadCreated, { i: cursor.id, c: cursor.createdAt })
  }
}

export function decodeThreadListCursor(cursor: string): ThreadListCursor {
  if (cursor.startsWith(CURSOR_PREFIXES.threadManual)) {
    const { i, s } = decodeRecord(cursor, CURSOR_PREFIXES.threadManual, 'thread', ManualPositionSchema)
    return { order: 'manual', id: i, sortOrder: s }
  }
  if (cursor.startsWith(CURSOR_PREFIXES.threadUpdated)) {
    const { i, u } = decodeRecord(cursor, CURSOR_PREFIXES.threadUpdated, 'thread', UpdatedPositionSchema)
    return { order: 'updated', id: i, updatedAt: u }
  }
  const { i, c } = decodeRecord(cursor, CURSOR_PREFIXES.threadCreated, 'thread', CreatedPositionSchema)
  return { order: 'created', id: i, createdAt: c }
}

const ManualPositionSchema = lazy(() => z.object({ i: nonEmpty, s: z.number() }))
const UpdatedPositionSchema = lazy(() => z.object({ i: nonEmpty, u: nonEmpty }))
const CreatedPositionSchema = lazy(() => z.object({ i: nonEmpty, c: nonEmpty }))

/** A position in the project list, which always has the user's own order. */
export type ProjectListCursor = { id: string; sortOrder: number }

export function encodeProjectListCursor({ id, sortOrder }: ProjectListCursor): string {
  return encodeOpaqueCursor(CURSOR_PREFIXES.project, { i: id, s: sortOrder })
}

export function decodeProjectListCursor(cursor: string): ProjectListCursor {
  const { i, s } = decodeRecord(cursor, CURSOR_PREFIXES.project, 'project', ManualPositionSchema)
  return { id: i, sortOrder: s }
}

/**
 * A position in the complete list of ids. The first page fixes the frontier: rows that are created later
 * aren't included.
 */
export type InventoryCursor = { id: string; frontier: string }

const inventoryPrefix = {
  thread: CURSOR_PREFIXES.threadInventory,
  project: CURSOR_PREFIXES.projectInventory,
}
const InventoryPositionSchema = lazy(() => z.object({ i: nonEmpty, f: nonEmpty }))

export function encodeInventoryCursor(kind: 'thread' | 'project', { id, frontier }: InventoryCursor): string {
  return encodeOpaqueCursor(inventoryPrefix[kind], { i: id, f: frontier })
}

export function decodeInventoryCursor(kind: 'thread' | 'project', cursor: string): InventoryCursor {
  const { i, f } = decodeRecord(cursor, inventoryPrefix[kind], kind, InventoryPositionSchema)
  return { id: i, frontier: f }
}

/** Encodes the index of the next older turn of a thread. */
export function encodeCompletedTurnsCursor(index: number): string {
  return encodeOpaqueCursor(CURSOR_PREFIXES.completedTurns, { i: index })
}

export function decodeCompletedTurnsCursor(cursor: string): number {
  return decodeRecord(cursor, CURSOR_PREFIXES.completedTurns, 'turns', z.object({ i: count })).i
}

export function encodeOpaqueCursor(prefix: string, value: unknown): string {
  const bytes = new TextEncoder().encode(JSON.stringify(value))
  const base64 = btoa(String.fromCharCode(...bytes))
  return prefix + base64.replace(/=+$/, '').replaceAll('+', '-').replaceAll('/', '_')
}

export function decodeOpaqueCursor(cursor: string, prefix: string, kind: CursorListKind): unknown {
  const encoded = cursor.slice(prefix.length)
  if (cursor.length > MAX_CURSOR_LENGTH || !cursor.startsWith(prefix) || !/^[A-Za-z0-9_-]+$/.test(encoded)) {
    throw new CursorDecodeError(kind)
  }
  try {
    const binary = atob(encoded.replaceAll('-', '+').replaceAll('_', '/'))
    const bytes = Uint8Array.from(binary, (character) => character.charCodeAt(0))
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes)) as unknown
  } catch (cause) {
    throw new CursorDecodeError(kind, { cause })
  }
}

function decodeRecord<T>(cursor: string, prefix: string, kind: CursorListKind, schema: z.ZodType<T>): T {
  const position = schema.safeParse(decodeOpaqueCursor(cursor, prefix, kind))
  if (!position.success) throw new CursorDecodeError(kind, { cause: position.error })
  return position.data
}
