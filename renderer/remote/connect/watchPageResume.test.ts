/*
 * Drives the page watcher through a fake window, document and clock, and checks when it asks for a
 * reconnect and whether it demands new connections. `openPage` holds the clock, so a test moves
 * time only through `sleepFor` and `hideFor`. The watcher calls back from a microtask, so each
 * test awaits a resolved promise before it looks at `onResume`.
 */
import { expect, it, vi } from 'vitest'
import { watchPageResume } from './watchPageResume.ts'

function openPage() {
  const window = new EventTarget() as Window
  const document = Object.assign(new EventTarget() as Document, { visibilityState: 'visible' })
  let now = 0
  const onResume = vi.fn(async () => undefined)
  const stop = watchPageResume(onResume, { window, document, now: () => now })
  const show = (visibilityState: DocumentVisibilityState) => {
    Object.assign(document, { visibilityState })
    document.dispatchEvent(new Event('visibilitychange'))
  }
  return {
    onResume,
    stop,
    show,
    restore: (persisted: boolean) =>
      window.dispatchEvent(Object.assign(new Event('pageshow'), { persisted })),
    goOnline: () => window.dispatchEvent(new Event('online')),
    // The clock jumps before the interval fires, so a single look sees the whole gap. Fake timers
    // must be installed before `openPage`, which is where the watcher creates its interval.
    sleepFor(milliseconds: number) {
      now += milliseconds
      vi.advanceTimersByTime(10_000)
    },
    hideFor(milliseconds: number) {
      show('hidden')
      now += milliseconds
      show('visible')
    },
  }
}

it.each([
  ['keeps its connections', 59_999, false],
  ['forces new connections', 60_000, true],
])('%s after the page was hidden for %i ms', async (_outcome, hiddenMs, forceTransportReconnect) => {
  const page = openPage()
  page.hideFor(hiddenMs)
  await Promise.resolve()
  expect(page.onResume).toHaveBeenCalledExactlyOnceWith({ forceTransportReconnect })
})

it('forces new connections after the computer slept while the page was visible', async () => {
  vi.useFakeTimers()
  const page = openPage()
  page.sleepFor(20_000)
  await Promise.resolve()
  // 20,000 ms is below the limit of 10,000 + 60,000 ms between two looks, so it doesn't count as
  // sleep.
  expect(page.onResume).not.toHaveBeenCalled()
  page.sleepFor(8 * 3_600_000)
  await Promise.resolve()
  expect(page.onResume).toHaveBeenCalledExactlyOnceWith({ forceTransportReconnect: true })
  // After this sleep, the timer fires later than the page's own events. It must not trigger a second
  // reconnect.
  page.hideFor(8 * 3_600_000)
  // Let the queued call run first, since it resets the time of the last look. The timer then
  // measures a gap of 0 ms and requests nothing.
  await Promise.resolve()
  vi.advanceTimersByTime(10_000)
  await Promise.resolve()
  expect(page.onResume).toHaveBeenCalledTimes(2)
  page.stop()
  vi.useRealTimers()
})

it('reconnects once when the browser reports a resumed page in several ways', async () => {
  const page = openPage()
  // 10 ms in the background doesn't force new connections, but the other two signs do. The shared
  // call must keep the stronger demand.
  page.hideFor(10)
  page.restore(true)
  page.goOnline()
  await Promise.resolve()
  expect(page.onResume).toHaveBeenCalledExactlyOnceWith({ forceTransportReconnect: true })
})

it('does not reconnect a page that is new, hidden or no longer watched', async () => {
  const page = openPage()
  page.restore(false)
  page.show('hidden')
  page.goOnline()
  await Promise.resolve()
  page.stop()
  page.show('visible')
  await Promise.resolve()
  expect(page.onResume).not.toHaveBeenCalled()
})
