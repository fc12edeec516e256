/*
 * Checks the shared timer by counting fake timers while two elements take part, the app is hidden
 * and shown again, and the elements lose their boxes.
 */
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { joinAnimationClock } from './animationClock.ts'

afterEach(() => vi.useRealTimers())

function addBand() {
  const band = document.body.appendChild(document.createElement('div'))
  const leave = joinAnimationClock(band, 'scan')
  onTestFinished(() => {
    leave()
    band.remove()
  })
  return band
}

/**
 * The event is needed, as the clock doesn't watch the attribute itself.
 */
function setHidden(isHidden: boolean) {
  document.documentElement.toggleAttribute('data-app-hidden', isHidden)
  document.dispatchEvent(new Event('visibilitychange'))
}

it('runs one timer for all icons, and none while they are hidden', async () => {
  // `requestAnimationFrame` stays real, because the last step waits for real frames in which the
  // intersection observer can report.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance'] })
  const bands = [addBand(), addBand()]
  const before = bands[1]?.style.transform
  // A quarter of the scan's period of 1600 ms, so the band must have moved.
  vi.advanceTimersByTime(400)
  expect(bands[1]?.style.transform).not.toBe(before)
  expect(vi.getTimerCount()).toBe(1)

  setHidden(true)
  expect(vi.getTimerCount()).toBe(0)
  setHidden(false)
  expect(vi.getTimerCount()).toBe(1)

  for (const band of bands) band.style.display = 'none'
  while (vi.getTimerCount() > 0) await new Promise(requestAnimationFrame)
})
