/*
 * Checks what product analytics sends, when it sends it and what it forgets. Most client tests use
 * startClient, whose world object records requests and lets a test change consent or the service's
 * answer midway. The settings test uses the shared client of productAnalytics.ts instead, with
 * stubbed globals. The remaining tests call the sanitizer and the range functions directly, or run
 * the view tracker on a fake clock.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { countBucket, durationBucket, sizeBucket } from './analyticsValues.ts'
import { createProductAnalyticsClient } from './createProductAnalyticsClient.ts'
import { createViewTracker } from './createViewTracker.ts'
import { captureAnalyticsEvent, flushProductAnalytics } from './productAnalytics.ts'
import { sanitizeAnalyticsProperties } from './sanitizeAnalytics.ts'

type Batch = { batch: { event: string; properties: Record<string, unknown> }[] }

/** A client whose service can be made to fail or to answer late. */
function startClient() {
  let ids = 0
  // The client reaches these through closures that read them at each call, so a test can replace
  // them after the client was created.
  const world = { isAllowed: true, answer: () => Promise.resolve(new Response()), sent: [] as Batch[] }
  const client = createProductAnalyticsClient({
    resolveConfig: () => ({ apiKey: 'key', host: 'http://collector', enabled: true }),
    resolveInstallId: () => 'install',
    buildBaseProperties: () => ({ channel: 'stable' }),
    // Numbers the events from 1, which shows whether a dropped event has used up an ID.
    createEventId: () => String(++ids),
    createSessionId: () => 'session',
    now: () => '2026-01-01T00:00:00.000Z',
    fetch: (_address, request) => {
      // Recorded before the answer, so failed requests count as well.
      world.sent.push(JSON.parse(request?.body as string) as Batch)
      return world.answer()
    },
    isConsentGranted: () => world.isAllowed,
  })
  // Restarts at 0 on each call, so a later count(1) adds another 0.
  const count = (times: number) => {
    for (let index = 0; index < times; index++) client.capture('thread.started', { pane_count: index })
  }
  const panes = ({ batch }: Batch) => batch.map(({ properties }) => properties.pane_count)
  return { client, world, count, panes }
}

it('sends only known events and properties, in batches of 20', async () => {
  const { client, world, count } = startClient()
  // Not a known event. It must neither be sent nor take the ID '1', which the next event is
  // expected to have.
  client.capture('thread.read', {})
  client.capture('thread.started', { prompt: 'secret', provider: 'claude:work' })
  // With the event above, this makes 20, exactly one full batch, so a single request must be
  // enough.
  count(19)
  await client.flush()
  expect(world.sent).toHaveLength(1)
  expect(world.sent[0]!.batch[0]).toEqual({
    event: 'thread.started',
    distinct_id: 'install',
    properties: { channel: 'stable', provider: 'claude', $insert_id: '1' },
    timestamp: '2026-01-01T00:00:00.000Z',
  })
})

it('sends a failed batch again, before newer events and without duplicates', async () => {
  const { client, world, count, panes } = startClient()
  // This promise resolves, while the offline one below rejects. Both must count as failures.
  world.answer = () => Promise.resolve(new Response(null, { status: 500 }))
  count(3)
  await client.flush()
  await client.flush()
  count(1)
  world.answer = () => Promise.reject(new Error('offline'))
  await client.flush()
  world.answer = () => Promise.resolve(new Response())
  await client.flush()
  // The first two requests repeat the same three events. The third adds the newer 0 behind them,
  // and the fourth repeats all four after the rejection.
  expect(world.sent.map(panes)).toEqual([
    [0, 1, 2],
    [0, 1, 2],
    [0, 1, 2, 0],
    [0, 1, 2, 0],
  ])
})

it('drops all events when the user withdraws consent, even a batch that was being sent', async () => {
  const { client, world, count } = startClient()
  count(2)
  // Withdraws consent while the request is under way, so the failed batch must not return to the
  // buffer.
  world.answer = () => {
    world.isAllowed = false
    return Promise.reject(new Error('offline'))
  }
  await client.flush()
  expect(client.configure()).toBe(false)
  // Captured without consent, so these must not show up once consent is back.
  count(5)
  world.isAllowed = true
  await client.flush()
  expect(world.sent).toHaveLength(1)
})

it('drops a failed batch if consent was withdrawn meanwhile, even if it was given again', async () => {
  const { client, world, count } = startClient()
  count(2)
  // Consent stays granted here and only the buffer is cleared, so checking consent after the
  // failure wouldn't be enough to drop the batch.
  world.answer = () => {
    client.clearBuffer()
    return Promise.reject(new Error('offline'))
  }
  await client.flush()
  await client.flush()
  expect(world.sent).toHaveLength(1)
})

it('drops collected events as soon as the user disables usage data in the settings', async () => {
  const send = vi.fn(() => Promise.resolve(new Response()))
  vi.stubGlobal('fetch', send)
  vi.stubGlobal('quorvane', { posthogKey: 'key', posthogHost: 'http://collector' })
  const allow = (productAnalytics: boolean) =>
    useSharedSettingsStore.setState(({ privacy }) => ({
      sharedSettingsHydrated: true,
      privacy: { ...privacy, productAnalytics },
    }))
  allow(true)
  captureAnalyticsEvent('thread.started')
  // The store calls its subscribers synchronously, so the buffer is cleared here, before the next
  // line grants consent again.
  allow(false)
  allow(true)
  await flushProductAnalytics()
  expect(send).not.toHaveBeenCalled()
  // Shows that the client still works after clearing: this event is sent, without the earlier one.
  captureAnalyticsEvent('thread.started')
  await flushProductAnalytics()
  expect(send).toHaveBeenCalledOnce()
  // The client and the store are shared by the whole module, so consent is switched off again at
  // the end.
  allow(false)
  vi.unstubAllGlobals()
})

it('removes paths, secrets and private names from event properties', () => {
  // "source" is an allowed property without a normalizer, so this tests the redaction alone.
  const source = (text: string) => sanitizeAnalyticsProperties({ source: text }).source
  expect(
    ['at /home/ann/x.ts now', 'C:\\Users\\ann', '?token=a b', 'Authorization: Bearer a.b-c', ' '].map(source),
  ).toEqual(['at [path] now', '[path]', '?token=[redacted] b', 'Authorization: Bearer [redacted]', undefined])
  expect(source('x'.repeat(500))).toHaveLength(120)
  const values = {
    model: 'my-finetune-7',
    effort: 'HIGH',
    provider: 'devin',
    pane_count: Number.NaN,
    $ip: null,
  }
  expect(sanitizeAnalyticsProperties(values)).toEqual({
    model: 'other',
    effort: 'high',
    provider: 'other',
    $ip: null,
  })
})

it('reports durations, counts and sizes only as wide ranges', () => {
  // A limit belongs to the higher range: 9999 ms is still below 10 seconds, 10,000 ms isn't.
  expect([9999, 10_000, 3_600_000, -1].map(durationBucket)).toEqual(['lt_10s', '10s_1m', 'gte_1h', 'unknown'])
  expect([0, 1, 3, 11, Number.NaN].map(countBucket)).toEqual(['0', '1', '2_3', 'gt_10', 'unknown'])
  // For sizes, the limit belongs to the lower range: 4000 is in 1001_4000.
  expect([50, 4000, 4001].map(sizeBucket)).toEqual(['1_50', '1001_4000', 'gt_4000'])
})

// Runs even if the view test fails midway, so the fake clock can't leak into other tests.
afterEach(() => void vi.useRealTimers())

it('counts a view after one visible second, and measures only the time that it is visible', () => {
  // Must come before createViewTracker, which picks up Date.now once, as the default for its
  // clock.
  vi.useFakeTimers()
  const events: unknown[] = []
  const tracker = createViewTracker({
    // A seen event has no duration, so filter leaves just its name.
    capture: (event, { duration_bucket }) => events.push([event, duration_bucket].filter(Boolean).join(' ')),
  })
  const view = (key: string) => ({ key, seenEvent: `${key} seen`, durationEvent: key, properties: {} })
  const show = (isVisible: boolean, ms: number) => {
    tracker.setVisible(isVisible)
    vi.advanceTimersByTime(ms)
  }
  tracker.setView(view('brief'))
  // Twice 999 ms with a break is no uninterrupted second, so "brief" reports nothing, not even a
  // duration.
  show(true, 999)
  show(false, 5000)
  show(true, 999)
  tracker.setView(view('long'))
  vi.advanceTimersByTime(2000)
  // The same key again must neither restart the view nor end it.
  tracker.setView(view('long'))
  show(false, 60_000)
  // 2 + 20 seconds visible give 10s_1m. With the hidden minute it would be 82 seconds, and a
  // different range.
  show(true, 20_000)
  tracker.finish()
  expect(events).toEqual(['long seen', 'long 10s_1m'])
})
