/*
 * Loads a page with one button and one field for each row, clicks the button, and compares what
 * `hasEffect` reports with the row's last value. The rows share one browser, held from before the
 * first until after the last.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { holdBrowser } from './sharedBrowser.ts'
import { watchSigns } from './watchSigns.ts'

let held: Awaited<ReturnType<typeof holdBrowser>>
beforeAll(async () => {
  held = await holdBrowser()
})
afterAll(() => held.release())

it.each([
  ['reports no effect if the button does nothing', '', false],
  [
    'reports no effect if the button only looks pressed',
    'this.dataset.pressed = true; this.className = "pressed"',
    false,
  ],
  [
    'reports no effect if the button only shows a tooltip',
    'this.insertAdjacentHTML("afterend", "<i role=tooltip>Order</i>")',
    false,
  ],
  ['reports an effect if the button changes a text', 'this.textContent = "Ordered"', true],
  ['reports an effect if the button focuses a field', 'this.nextElementSibling.focus()', true],
  [
    'reports an effect if the button changes a text after a delay',
    'setTimeout(() => (this.textContent = "Ordered"), 300)',
    true,
  ],
])('after a click, %s', async (_, onclick, isHeard) => {
  const page = await held.browser.newPage()
  await page.setContent(`<button onclick='${onclick}'>Order</button><input>`)
  // `hasEffect` returns early only when it finds a change. Rows that expect none wait the whole
  // time, so they get 500 ms instead of the default 5000.
  const patienceMs = isHeard ? undefined : 500
  expect(await watchSigns(page).hasEffect(() => page.click('button'), patienceMs)).toBe(isHeard)
})
