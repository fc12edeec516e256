/*
 * Checks the frame counts, the bounded span history and the filtering of browser entries, each
 * through `snapshot()`. Timestamps are passed in directly, so no result depends on the real clock.
 */
import { expect, it } from 'vitest'
import { PerfDiagnostics } from './PerfDiagnostics.ts'

it('counts frames by phase, and treats a frame that takes exactly the budget as on time', () => {
  const perf = new PerfDiagnostics({ frameBudgetMs: 8 })
  // The first frame only sets the starting point. The next two take 8 ms, which is on time, and 9
  // ms, which is not.
  for (const at of [100, 108, 117]) perf.handleFrame(at)
  const early = perf.snapshot()
  perf.handleFrame(120)
  perf.setPhase('typing')
  // The 30 ms since the frame at 120 count for the phase that is current when the frame arrives.
  perf.handleFrame(150)
  expect(early.phases).toMatchObject({ default: { frames: 2, onTimeFrames: 1, maxFrameDeltaMs: 9 } })
  expect(perf.snapshot().phases.typing).toMatchObject({ frames: 1, maxFrameDeltaMs: 30 })
})

it('records the latest spans and the totals of all spans until it is disposed', () => {
  const perf = new PerfDiagnostics({ spanCapacity: 3 })
  for (const ms of [1, 2, 3, 4, 5]) perf.recordSpan('flush', 0, ms)
  perf.dispose()
  perf.recordSpan('flush', 0, 6)
  const { recentSpans, droppedSpans, phases } = perf.snapshot()
  // The buffer drops the spans of 1 and 2 ms, but the totals below still include them: 1 + 2 + 3 +
  // 4 + 5 = 15.
  expect([recentSpans.map(({ durationMs }) => durationMs), droppedSpans]).toEqual([[3, 4, 5], 2])
  expect(phases.default?.spans).toEqual({ flush: { count: 5, totalMs: 15, maxMs: 5 } })
})

it('skips invalid entries, and shortens URLs to file names', () => {
  const perf = new PerfDiagnostics()
  // Processing can't start at 9 if the event started at 10, so this entry is skipped.
  perf.recordEventTiming(10, 9, 12)
  const sourceURL = 'https://desk.example/assets/app.js?token=secret'
  const scripts = [1, 7, 3, 6, 2, 5, 4].map((duration) => ({ duration, sourceURL, invoker: sourceURL }))
  perf.recordLongAnimationFrameEntries([{ startTime: 100, duration: 60, renderStart: 0, scripts }])
  const { observers, recentLongAnimationFrames } = perf.snapshot()
  expect(observers.eventTiming).toMatchObject({ sampleCount: 0, skippedEntryCount: 1 })
  const kept = [7, 6, 5, 4, 3].map((durationMs) => ({ durationMs, sourceFile: 'app.js', invoker: 'app.js' }))
  expect(recentLongAnimationFrames).toMatchObject([{ renderMs: null, scripts: kept }])
})
