/*
 * Checks with a fake clock that a rendered `Moment` gains its date after midnight.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { Moment } from './Moment.tsx'

it('adds the date to a displayed time once midnight has passed', async () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 1, 23, 30), toFake: ['Date', 'setInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const { container } = await render(<Moment time={new Date(2026, 2, 1, 18, 32)} className="" />)
  expect(container.textContent).toMatch(/^6:32.PM$/)
  // Moves the clock from 23:30 to 00:01 on March 2, running the faked interval on the way.
  vi.advanceTimersByTime(31 * 60_000)
  await expect.poll(() => container.textContent).toMatch(/^Mar 1, 6:32.PM$/)
})
