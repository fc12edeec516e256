import { expect, it } from 'vitest'
import { mergeRowsById, reconcileRowList, reorderByManualIds, splitIncomingThreadRows } from './rows.ts'

const rows = [
  { id: 'a', title: 'A', tags: ['x'] },
  { id: 'b', title: 'B', tags: [] },
  { id: 'c', title: 'C', tags: [] },
]
const copies = () => structuredClone(rows)

it('keeps the same objects for rows that a host sends again unchanged', () => {
  expect(reconcileRowList(rows, copies())).toBe(rows)
  expect(mergeRowsById(rows, reconcileRowList(rows, copies().slice(1)))).toBe(rows)
  const [a, , c] = rows
  const merged = mergeRowsById(rows, reconcileRowList(rows, [{ ...rows[1]!, tags: ['y'] }, { ...c! }]))
  expect([merged[0], merged[1]!.tags, merged[2]]).toEqual([a, ['y'], c])
  expect(merged[2]).toBe(c)
})

it('keeps threads that are newer than the page', () => {
  const applied = new Map([
    ['a', 12],
    ['b', 9],
    ['new', 12],
  ])
  const split = splitIncomingThreadRows(10, [...rows, { id: 'new', title: '', tags: [] }], rows, (id) =>
    applied.get(id),
  )
  expect([...split.staleThreadIds]).toEqual(['a'])
  expect(split.rows.map((row) => row.id)).toEqual(['b', 'c', 'new'])
})

it.each([
  [['c', 'gone', 'a', 'c'], 'cab'],
  [['b'], 'abc'],
  [['a', 'b'], 'abc'],
])('with the manual order %j, the rows a, b and c are sorted %s', (ids, order) => {
  const ordered = reorderByManualIds(rows, ids)
  expect(ordered.map((row) => row.id).join('')).toBe(order)
  expect(ordered === rows).toBe(order === 'abc')
})
