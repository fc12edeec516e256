/*
 * Checks that list cursors survive encoding and decoding, and that unsuitable ones raise a
 * `CursorDecodeError` whose `kind` names the list being read. Malformed positions are built with
 * `encodeOpaqueCursor`, because the typed encoders take only complete ones.
 */
import { expect, it } from 'vitest'
import {
  CursorDecodeError,
  decodeCompletedTurnsCursor,
  decodeInventoryCursor,
  decodeOpaqueCursor,
  decodeProjectListCursor,
  decodeThreadListCursor,
  encodeInventoryCursor,
  encodeOpaqueCursor,
  encodeProjectListCursor,
  encodeThreadListCursor,
  type ThreadListCursor,
} from './cursors.ts'

// The `?` in the first id ends a group of three bytes and becomes `/` in base64, so this row also
// covers the replacement with `_`.
it.each<ThreadListCursor>([
  { order: 'manual', id: 'tötd?>~', sortOrder: -1.5 },
  { order: 'updated', id: '日本語', updatedAt: '2025-01-01T00:00:00.000Z' },
  { order: 'created', id: 't3', createdAt: '2025-01-01T00:00:00.000Z' },
])('encodes and decodes a position in a list of threads in $order order', (cursor) => {
  const text = encodeThreadListCursor(cursor)
  expect(text).toMatch(/^t[muc]1\.[\w-]+$/)
  expect(decodeThreadListCursor(text)).toEqual(cursor)
})

it('rejects a cursor that belongs to another kind of list', () => {
  const walk = encodeInventoryCursor('thread', { id: 't1', frontier: 'f' })
  expect(decodeInventoryCursor('thread', walk)).toEqual({ id: 't1', frontier: 'f' })
  // Thread and project cursors of this type hold the same fields, so only the prefix tells them
  // apart.
  expect(() => decodeInventoryCursor('project', walk)).toThrow(CursorDecodeError)
  expect(() => decodeThreadListCursor(walk)).toThrow(CursorDecodeError)
  const project = { id: 'p1', sortOrder: 3 }
  expect(decodeProjectListCursor(encodeProjectListCursor(project))).toEqual(project)
  expect(() => decodeProjectListCursor(walk)).toThrow(expect.objectContaining({ kind: 'project' }))
})

// Apart from the empty one, these cursors start with the prefix for manual order, so they reach
// the later checks of length, characters, decoding and fields.
it.each([
  ['empty', ''],
  ['only a prefix', 'tm1.'],
  ['padded', `${encodeOpaqueCursor('tm1.', { i: 'a', s: 1 })}=`],
  ['not URL-safe base64', 'tm1.ab+/'],
  ['not JSON', 'tm1.YWJj'],
  ['not valid UTF-8', 'tm1.IsMi'],
  ['a list', encodeOpaqueCursor('tm1.', ['a'])],
  ['without a sort value', encodeOpaqueCursor('tm1.', { i: 'a' })],
  ['without an id', encodeOpaqueCursor('tm1.', { i: '', s: 1 })],
  ['too long', encodeOpaqueCursor('tm1.', { i: 'a'.repeat(4096), s: 1 })],
])('refuses a cursor that is %s', (_name, cursor) => {
  expect(() => decodeThreadListCursor(cursor)).toThrow(expect.objectContaining({ kind: 'thread' }))
})

it('accepts a cursor of exactly the maximum length', () => {
  // With its quotes, the JSON has 3071 bytes. Without padding that gives 4095 base64 characters,
  // and the prefix adds one.
  const cursor = encodeOpaqueCursor('x', 'a'.repeat(3069))
  expect(cursor).toHaveLength(4096)
  expect(decodeOpaqueCursor(cursor, 'x', 'thread')).toHaveLength(3069)
  expect(() => decodeOpaqueCursor(`${cursor}A`, 'x', 'thread')).toThrow(CursorDecodeError)
})

// The list `[0]` is refused because a position must be an object with `i`.
it.each([{ i: -1 }, { i: 1.5 }, { i: 2 ** 53 }, [0]])('refuses the turn position %j', (position) => {
  expect(() => decodeCompletedTurnsCursor(encodeOpaqueCursor('ct1.', position))).toThrow(CursorDecodeError)
})
