/*
 * Tests the feed's polling, paging and handling of overlapping loads against a simulated host,
 * with fake timers. setUp starts polling, shows the first page and returns 100 ms later, when that
 * page has arrived. Each test then changes the host or calls the feed, advances the clock and
 * compares the store. The durations are chosen to land before, during or after a particular
 * request, so they depend on the feed's intervals and the host's delay.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Schedule, ScheduleRun, ScheduleRunQuery } from '../../contracts/records/automation/schedule.ts'
import { noteScheduleEvent } from '../../runtime/scheduleNews.ts'
import { createAutomationsFeed } from './createAutomationsFeed.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const runOf = (id: number): ScheduleRun => ({
  id: `${id}`,
  scheduleId: 'one',
  status: 'succeeded',
  startedAt: '',
})

/** Creates a host that takes 100 ms for each answer. It has 120 runs of schedules, none of them archived. */
async function setUp(lastStatus: Schedule['lastStatus']) {
  // Tests change this object to alter later answers.
  const host = {
    schedules: [{ id: 'one', lastStatus } as Schedule],
    runs: Array.from({ length: 120 }, (_, id) => runOf(id)),
    requests: 0,
    isAway: false,
  }
  async function inboxPage({ filter, cursor }: ScheduleRunQuery) {
    host.requests += 1
    await new Promise((resolve) => setTimeout(resolve, 100))
    if (host.isAway) throw new Error('Away')
    // Without a cursor, findIndex gives -1, so the page starts at 0. The cursor "|49" has an empty
    // startedAt and continues at index 50.
    const start = host.runs.findIndex(({ id }) => `|${id}` === cursor) + 1
    return filter === 'archived' ? [] : host.runs.slice(start, start + 50)
  }
  const feed = createAutomationsFeed({
    inboxPage,
    // The schedules are read before the wait, so an answer can be out of date when it arrives.
    snapshot: async (query) => ({ schedules: host.schedules, runs: await inboxPage(query), unreadCount: 0 }),
  })
  feed.poll()
  feed.show({ filter: 'all' })
  await pass(100)
  return { host, feed, state: () => feed.store.getState() }
}

it('reloads later pages of runs only when the first page has changed', async () => {
  const { host, feed, state } = await setUp('running')
  expect([state().runs.length, state().hasMore]).toEqual([50, true])
  feed.loadMore()
  feed.loadMore()
  await pass(1000)
  // The pages hold 50, 50 and 20 runs. 120 is less than 3 × 50, so there are no more.
  expect([state().runs.length, state().hasMore]).toEqual([120, false])
  host.requests = 0
  await pass(60_000)
  // One request per poll, every 2 seconds. Reloading all three pages each time would take 90.
  expect(host.requests).toBe(30)
  host.runs.unshift(runOf(-1))
  await pass(3000)
  expect(state().runs).toEqual(host.runs)
})

it('polls schedules less often when none is running', async () => {
  const { host } = await setUp('running')
  host.schedules = []
  await pass(3000)
  host.requests = 0
  await pass(60_000)
  // The idle interval of 15 seconds fits four times into a minute.
  expect(host.requests).toBe(4)
})

it('shows a change from another window at once', async () => {
  const { host, state } = await setUp('succeeded')
  host.schedules = []
  noteScheduleEvent({ type: 'schedules-changed' })
  await pass(250)
  expect(state().schedules).toEqual([])
})

it("doesn't bring back a schedule that was deleted during a poll", async () => {
  const { feed, state } = await setUp('running')
  // The poll started after 2000 ms and is still waiting for its answer, which contains the deleted
  // schedule.
  await pass(2050)
  feed.setTasks(() => [])
  await pass(500)
  expect(state().schedules).toEqual([])
})

it('ignores runs that arrive after the user has changed the filter', async () => {
  const { feed, state } = await setUp('succeeded')
  feed.loadMore()
  feed.loadMore()
  // The first page has arrived and the second is under way.
  await pass(150)
  feed.show({ filter: 'archived' })
  await pass(1000)
  expect(state()).toMatchObject({ runs: [], loading: false })
})

it('keeps showing runs while the host is offline, and clears the error when it is back', async () => {
  const { host, state } = await setUp('succeeded')
  host.isAway = true
  await pass(15_000)
  expect([state().runs.length, state().loadError]).toEqual([50, 'Away'])
  host.isAway = false
  // After an error the feed polls again in 2000 ms, and the answer takes another 100.
  await pass(2100)
  expect(state().loadError).toBe('')
})

it("shows the host's current schedules after a refresh, even if another request was under way", async () => {
  const { host, feed, state } = await setUp('succeeded')
  host.schedules = []
  noteScheduleEvent({ type: 'schedules-changed' })
  await pass(50)
  // The event's reload starts 50 ms later and replaces this one, so refresh has to wait for it.
  // Reading the state in then checks it at the moment refresh resolves.
  const seen = feed.refresh().then(() => state().schedules)
  await pass(1000)
  expect(await seen).toEqual([])
})
