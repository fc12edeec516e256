/*
 * Drives the slider with real touch events in a browser, sent through the DevTools protocol. The
 * touch styles are switched on first, then one swipe must change nothing and a second one must
 * report a single new value.
 */
import { expect, it, vi } from 'vitest'
import { cdp, page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { placeOf } from '../../../frame/testPointer.ts'
import '../../../theme/theme.css'
import { PrAutomationSlider } from './PrAutomationSlider.tsx'

async function swipe(target: Element, from: number, dx: number, dy: number) {
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
    cdp().send('Input.dispatchTouchEvent', { type, touchPoints })
  // Five points along a straight line, so the browser sees a gradual move. From -145 with dx 290,
  // the offsets are -145, -72.5, 0, 72.5 and 145.
  const places = [0, 0.25, 0.5, 0.75, 1].map((part) => placeOf(target, from + dx * part, dy * part))
  await send('touchStart', places[0]!)
  for (const place of places.slice(1)) await send('touchMove', place)
  // A touchEnd carries no points, because the finger has left the screen.
  await send('touchEnd')
}

/** Applies the styles for touch screens, because the test browser always reports a mouse. */
function lookAsOnPhone(rules: CSSRuleList): void {
  for (const rule of rules) {
    if (rule instanceof CSSMediaRule && rule.conditionText === '(pointer: coarse)')
      rule.media.mediaText = 'all'
    // Media rules can sit inside other grouping rules, so the search goes down into each rule that
    // has children.
    if ('cssRules' in rule) lookAsOnPhone(rule.cssRules as CSSRuleList)
  }
}

it('moves the slider when the user drags its thumb, but not when a swipe starts beside it', async () => {
  for (const sheet of document.styleSheets) lookAsOnPhone(sheet.cssRules)
  const onChange = vi.fn(async () => true)
  await render(
    <div style={{ width: 320 }}>
      <PrAutomationSlider value="off" onChange={onChange} isDisabled={false} ariaLabel="Automation" />
    </div>,
  )
  const slider = page.getByRole('group', { name: 'Automation' }).element()
  await swipe(slider, 145, 0, 90)
  expect(onChange).not.toHaveBeenCalled()
  await swipe(slider, -145, 290, 0)
  // Compares the whole list of calls, so an extra report of 'fix' on the way to 'merge' would fail
  // the test.
  await expect.poll(() => onChange.mock.calls).toEqual([['merge']])
})
