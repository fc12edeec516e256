/*
 * Plays reads and events against the scan records of one thread, and checks which scan is usable
 * afterwards. The sequence numbers show how far the loaded history reaches. An undefined scan
 * means that the whole history has to be read again.
 */
import { afterEach, expect, it } from 'vitest'
import {
  advanceRuntimeHistoryScan,
  beginRuntimeHistoryScan,
  forgetRuntimeHistoryScans,
  markRuntimeHistoryCoverageLost,
  noteRuntimeHistoryControl,
  usableRuntimeHistoryScan,
} from './historyScans.ts'
import { invalidateRuntimeHistoryState } from './runtimeHistoryState.ts'

const whole = { completeTranscript: true, containsBulk: false }
const scanned = () => usableRuntimeHistoryScan('t1', 'mac')

// Scans are kept in module-level maps, so one left behind would reach the next test.
afterEach(() => forgetRuntimeHistoryScans('t1'))

it('counts events that arrive while a history is loading, or later, as part of the loaded history', () => {
  const scan = beginRuntimeHistoryScan('t1', 'mac')
  noteRuntimeHistoryControl('t1', 'mac', 12, whole)
  // Event 12, noted during the read, outweighs the page's own 10.
  scan.finish('cursor', 10)
  expect(scanned()).toMatchObject({ cursor: 'cursor', appliedSeq: 12, controlSeq: 12 })
  noteRuntimeHistoryControl('t1', 'mac', 15, whole)
  // This comes from another authority, so 99 is ignored.
  noteRuntimeHistoryControl('t1', 'pc', 99, whole)
  expect(scanned()).toMatchObject({ appliedSeq: 15 })
})

it('after a gap, counts new events as loaded only once the missing history has been read', () => {
  beginRuntimeHistoryScan('t1', 'mac').finish('cursor', 10)
  markRuntimeHistoryCoverageLost('t1')
  noteRuntimeHistoryControl('t1', 'mac', 20, whole)
  const captured = scanned()!
  // The gap holds `appliedSeq` at 10, while `controlSeq` still follows to 20.
  expect(captured).toMatchObject({ appliedSeq: 10, controlSeq: 20 })
  expect(advanceRuntimeHistoryScan('t1', captured, 'next', 25)).toBe(true)
  // The first advance stored a new object, so `captured` is no longer the current scan and 30 is
  // discarded.
  expect(advanceRuntimeHistoryScan('t1', captured, 'late', 30)).toBe(false)
  expect(scanned()).toMatchObject({ cursor: 'next', appliedSeq: 25, coverageLost: false })
})

it.each([
  ['an event without a number', () => noteRuntimeHistoryControl('t1', 'mac', null, whole)],
  [
    'a bulk change of an incomplete transcript',
    () => noteRuntimeHistoryControl('t1', 'mac', 11, { completeTranscript: false, containsBulk: true }),
  ],
  [
    'a rewritten history',
    () => {
      // The scan's `boundary` then no longer equals the thread's current generation.
      invalidateRuntimeHistoryState('t1')
    },
  ],
  ['a newer scan without a cursor', () => beginRuntimeHistoryScan('t1', 'mac').finish(null, 11)],
])('requires the whole history to be read again after %s', (_case, happens) => {
  beginRuntimeHistoryScan('t1', 'mac').finish('cursor', 10)
  happens()
  expect(scanned()).toBeUndefined()
})
