/*
 * Checks that row measurements are kept per thread and layout and that their amount is bounded, by
 * writing lists of known length and reading them back.
 */
import { expect, it } from 'vitest'
import { readRowMeasurements, writeRowMeasurements } from './rowMeasurements.ts'

it('caches row heights for each layout, and drops those of the oldest threads first', () => {
  const rows = (count: number) =>
    Array.from({ length: count }, (_, index) => ({ key: `${index}`, index, size: 20 }))
  writeRowMeasurements('t', 'wide', rows(1024))
  expect(readRowMeasurements('t', 'wide')).toHaveLength(1024)
  expect(readRowMeasurements('t', 'narrow')).toEqual([])
  // One row above 1024 must also remove the list stored before.
  writeRowMeasurements('t', 'wide', rows(1025))
  expect(readRowMeasurements('t', 'wide')).toEqual([])
  // Writes 17,000 rows in total, so the first thread has to give way to the newest.
  for (let thread = 0; thread < 17; thread++) writeRowMeasurements(`t${thread}`, 'wide', rows(1000))
  expect(readRowMeasurements('t0', 'wide')).toEqual([])
  expect(readRowMeasurements('t16', 'wide')).toHaveLength(1000)
})
