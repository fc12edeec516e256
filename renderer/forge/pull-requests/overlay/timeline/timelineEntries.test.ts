/*
 * Checks how the sources of a timeline are merged into one sorted list.
 */
import { expect, it } from 'vitest'
import type { PrDetails } from '../../../../contracts/records/git/pullRequest.ts'
import { buildPrTimelineEntries } from './timelineEntries.ts'

// The repeated event `2` is listed once. Event `1` and comment `c` have the same date, and the
// event comes first because events are added first. The review with an empty body and the thread
// without comments are left out. `once` isn't a date, so event `3` is last.
it('lists each event once and in order, with undated ones last', () => {
  const at = (createdAt: string) => ({ createdAt, author: { login: 'a' }, body: 'x' })
  const details = {
    timeline: [
      { id: '2', kind: 'closed', createdAt: '2026-01-03' },
      { id: '2', kind: 'closed', createdAt: '2026-01-03' },
      { id: '1', kind: 'opened', createdAt: '2026-01-01' },
      { id: '3', kind: 'system', createdAt: 'once' },
    ],
    commits: [{ oid: 'abc', authoredDate: '2025-12-31' }],
    comments: [{ id: 'c', ...at('2026-01-01') }],
    reviews: [{ id: 'r', state: 'COMMENTED', body: '', submittedAt: '2026-01-02' }],
    reviewThreads: [
      { id: 't', comments: [{ id: 'd', ...at('2026-01-02') }] },
      { id: 'empty', comments: [] },
    ],
  }
  expect(buildPrTimelineEntries(details as unknown as PrDetails).map(({ id }) => id)).toEqual([
    'commit:abc',
    'event:1',
    'comment:c',
    'thread:t',
    'event:2',
    'event:3',
  ])
})
