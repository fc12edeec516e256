/*
 * Tests the probe with a view of 800 pixels that holds 800 pixels of content, so it isn't filled
 * yet. Page requests stay open until a test settles the oldest one with `answer`.
 */
import { expect, test, vi } from 'vitest'
import { createUnderfilledHistoryProbe, type ProbeInput } from './createUnderfilledHistoryProbe.ts'

function shortHistory() {
  const answers: ((isLoaded: boolean) => void)[] = []
  const onStartReached = vi.fn<() => Promise<boolean>>(() => new Promise((resolve) => answers.push(resolve)))
  const scroller = { clientHeight: 800, scrollHeight: 800 }
  return {
    probe: createUnderfilledHistoryProbe(),
    onStartReached,
    scroller,
    from: (oldestEntryId: string, rest?: Partial<ProbeInput>) => ({
      threadId: 'a',
      oldestEntryId,
      scroller,
      onStartReached,
      ...rest,
    }),
    async answer(isLoaded: boolean) {
      answers.shift()!(isLoaded)
      // Lets the probe's own callback, which was queued first, run before the test goes on.
      await Promise.resolve()
    },
  }
}

test('loads one page of history at a time until the view is filled', async () => {
  const { probe, from, answer, scroller, onStartReached } = shortHistory()
  // The second call finds a request in flight, so 'b' is only remembered, and requested once 'c'
  // is answered.
  expect([probe.measure(from('c')), probe.measure(from('b'))]).toEqual([true, false])
  await answer(true)
  expect(onStartReached).toHaveBeenCalledTimes(2)
  scroller.scrollHeight = 900
  // 900 exceeds 800, so this resets the probe, and the answer still to come starts nothing.
  probe.measure(from('a'))
  await answer(true)
  expect(onStartReached).toHaveBeenCalledTimes(2)
})

test('after a failure, loads older history again only when the user asks for it', async () => {
  const { probe, from, answer } = shortHistory()
  expect(probe.retry(from('c'))).toBe(false)
  probe.measure(from('c'))
  await answer(false)
  expect([probe.measure(from('c')), probe.retry(from('c')), probe.retry(from('c'))]).toEqual([
    false,
    true,
    false,
  ])
})

test('stops loading history when a page has only added to the oldest group of steps', async () => {
  const { probe, from, answer } = shortHistory()
  probe.measure(from('c', { oldestGroup: { headId: 'c', tailId: 'z' } }))
  await answer(true)
  // The head moved from 'c' to 'b' but the tail is still 'z', so measuring blocks 'b' until a
  // retry.
  const longer = from('b', { oldestGroup: { headId: 'b', tailId: 'z' } })
  expect([probe.measure(longer), probe.retry(longer)]).toEqual([false, true])
})

test('keeps loading history after a late failure in another thread', async () => {
  const { probe, from, answer } = shortHistory()
  probe.measure(from('c'))
  // Drops the request of thread 'a'. Otherwise, its failure would block 'c' here, too.
  probe.measure(from('c', { threadId: 'b', scroller: null }))
  await answer(false)
  expect(probe.measure(from('c', { threadId: 'b' }))).toBe(true)
})
