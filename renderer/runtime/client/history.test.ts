/*
 * Runs the history client against a local test host whose answers are given per route, so both the
 * result of a call and the request it sent can be checked. Each test describes its routes as a
 * table, gets a client and the recorded requests from `historyOf`, and then calls one or more
 * reading methods. The cases cover cached pages, hosts without size limits, paging through
 * completed turns, resuming after missed events, and input that must be refused before a request
 * is made.
 */
import { expect, test } from 'vitest'
import type { HostCompletedTurn, HostRuntimeItem } from '../../contracts/records/threads/runtimeEvent.ts'
import { encodeCompletedTurnsCursor } from '../../contracts/wire/cursors.ts'
import { HostHistory, type CachedHistory } from './history.ts'
import { startTestHost, routes, type TestAnswer, type TestHandler } from './testHost.ts'
import { testThread } from './testRecords.ts'

/**
 * Marks an answer as one that kept to the size limits. Without it the client reports the
 * negotiation as `legacy`.
 */
const reads = 'bounded-v1'

const item = (id: string, type = 'assistant_message'): HostRuntimeItem => ({
  id,
  type,
  state: 'completed',
  payload: {},
  streams: {},
})
const turn = (anchorItemId: string): HostCompletedTurn => ({ startedAt: 'a', endedAt: 'b', anchorItemId })
/**
 * Two goal items come before an ordinary one, so finding `i2` shows that the search starts at the
 * end and skips items of other types.
 */
const history = {
  reads,
  thread: testThread('t1'),
  runtimeItems: [item('i1', 'goal'), item('i2', 'goal'), item('i3')],
  runtimeNextCursor: null,
  completedTurns: [turn('newest')],
  completedTurnsNextCursor: null as string | null,
  contextUsage: null,
  snapshotSeq: 7,
}

async function historyOf(table: Record<string, TestAnswer | TestHandler>) {
  const host = await startTestHost(routes(table))
  return { client: new HostHistory(host.endpoint, 'token'), requests: host.requests }
}

test('an unchanged history is taken from the cache', async () => {
  // The item differs from those in `history`, and the host's answer below has no items at all, so
  // `kept` can only come from the cache. The `snapshotSeq` of 9 must come from the answer, as the
  // cached copy has 7.
  const cached: CachedHistory = { ...history, runtimeItems: [item('kept')], revision: 'r1' }
  const unchanged = { unchanged: true, revision: 'r1' }
  const { client, requests } = await historyOf({
    'GET /api/threads/t1/history': {
      json: { reads, thread: history.thread, snapshotSeq: 9, historyCache: unchanged },
    },
  })
  expect(await client.boundedThreadHistory('t1', { historyCache: cached })).toMatchObject({
    negotiation: 'bounded',
    page: { runtimeItems: [{ id: 'kept' }], snapshotSeq: 9 },
  })
  expect(requests[0]?.line).toContain('historyCache=v1&historyRevision=r1')
  // The host still answers that revision `r1` is unchanged. That is no use to a client that holds
  // `r0`, or to one that passed true and so holds no copy, and both reads must fail.
  for (const historyCache of [{ ...cached, revision: 'r0' }, true] as const) {
    await expect(client.boundedThreadHistory('t1', { historyCache })).rejects.toMatchObject({
      code: 'bounded_response_invalid',
    })
  }
})

test('a history can also be loaded from a host that ignores size limits', async () => {
  // An undefined property is dropped when the answer is turned into JSON, so the client sees no
  // `reads` field.
  const { client } = await historyOf({
    'GET /api/threads/t1/history': { json: { ...history, reads: undefined } },
  })
  expect(await client.boundedThreadHistory('t1')).toMatchObject({
    negotiation: 'legacy',
    page: { thread: { id: 't1' } },
  })
  expect(await client.latestThreadGoalItem('t1')).toMatchObject({ id: 'i2' })
  expect(await client.threadCompletedTurns('t1')).toEqual([turn('newest')])
})

/** Creates a thread with the given number of pages, newest first, each with one turn. */
const pagesOfTurns = (pages: number) =>
  historyOf({
    'GET /api/threads/t1/history': {
      json: { ...history, completedTurnsNextCursor: encodeCompletedTurnsCursor(pages - 1) },
    },
    'GET /api/threads/t1/turns': ({ line }) => {
      // The recorded line is the method followed by the path. The host name is only there because
      // `URL` can't parse a path by itself.
      const cursor = new URL(line.slice('GET '.length), 'http://host').searchParams.get('cursor') ?? ''
      // Finds which page a cursor stands for by encoding each possible index and comparing. With 3
      // pages, the history answer points to index 2, which yields `turn 2` and a cursor to index
      // 1, which yields `turn 1` and no cursor.
      const older = Array.from({ length: pages }, (_, index) => encodeCompletedTurnsCursor(index)).indexOf(
        cursor,
      )
      // Paging ends at index 1 rather than 0, because the history answer itself already counts as
      // one of the pages.
      const completedTurnsNextCursor = older > 1 ? encodeCompletedTurnsCursor(older - 1) : null
      return { json: { reads, turns: [turn(`turn ${older}`)], completedTurnsNextCursor } }
    },
  })

test('all completed turns are loaded in order, but loading fails if there are more than 20 pages', async () => {
  const short = await pagesOfTurns(3)
  expect(await short.client.threadCompletedTurns('t1')).toEqual([
    turn('turn 1'),
    turn('turn 2'),
    turn('newest'),
  ])
  // Exactly at the limit: the history answer and 19 further pages. With 21, a cursor is still left
  // after the twentieth page, so the client must throw instead of returning what it has.
  const full = await pagesOfTurns(20)
  expect(await full.client.threadCompletedTurns('t1')).toHaveLength(20)
  const endless = await pagesOfTurns(21)
  await expect(endless.client.threadCompletedTurns('t1')).rejects.toMatchObject({
    code: 'completed_turns_budget_exhausted',
  })
})

const batch = (seq: number, threadId = 't1') => ({ seq, events: [{ threadId, type: 'turn.started' }] })

// The resume answer below ends at `snapshotSeq` 8, so a batch with 9 lies beyond it. In the second
// row, 6 after 7 breaks the order, while the jump from 5 to 7 is allowed.
test.each([
  ['are loaded if they are valid', [batch(5), batch(6)], undefined],
  ['are refused if they are out of order', [batch(5), batch(7), batch(6)], 'out of sequence'],
  ['are refused if they go beyond the announced end', [batch(9)], 'different thread or sequence identity'],
  ['are refused if they belong to another thread', [batch(5, 't2')], 'different thread or sequence identity'],
])('missed events %s', async (_name, batches, refusal) => {
  const resume = { kind: 'events', thread: history.thread, snapshotSeq: 8, batches }
  const { client } = await historyOf({ 'GET /api/threads/t1/history/changes': { json: resume } })
  const answer = client.resumeThreadHistory('t1', 'c1', { afterSeq: 4 })
  if (refusal) await expect(answer).rejects.toThrow(refusal)
  else expect(await answer).toEqual(resume)
})

test('item details are rejected if the host returns a different item', async () => {
  const { client } = await historyOf({
    'GET /api/threads/t1/history/items/i1': { json: { item: item('i2') } },
  })
  await expect(client.threadHistoryItem('t1', 'i1')).rejects.toThrow('different item identity')
})

test('invalid cursors are rejected without asking the host, and limits are clamped', async () => {
  const { client, requests } = await historyOf({
    'GET /api/threads/t1/history/items': { json: { reads, items: [], nextCursor: null } },
  })
  await expect(client.boundedThreadHistoryItems({ threadId: 't1', beforePosition: 4 })).rejects.toThrow(
    'as `after`',
  )
  // These must fail when the client decodes the cursor, which happens before any request is sent.
  for (const cursor of ['ct1.', 'ct1.eyJpIjotMX0', 'ct1.W10', 'ct2.eyJpIjoxfQ']) {
    await expect(client.boundedThreadTurns({ threadId: 't1', cursor })).rejects.toThrow(
      'Invalid turns list cursor',
    )
  }
  // Has to be checked before the valid call below, whose request is then the first one recorded.
  expect(requests).toHaveLength(0)
  // Both numbers are above their maximum: 9999 becomes 500 and 250 becomes 100. The pattern is
  // anchored at the end, so it also shows that unset byte limits add nothing to the query.
  const page = { threadId: 't1', limit: 9999, beforePosition: 4, targetTimelineEntryCount: 250 }
  await client.boundedThreadHistoryItems({ ...page, after: { reads } })
  expect(requests[0]?.line).toMatch(/limit=500&beforePosition=4&targetTimelineEntryCount=100$/)
})
