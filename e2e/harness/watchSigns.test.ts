import { afterAll, beforeAll, expect, it } from 'vitest'
import { holdBrowser } from './sharedBrowser.ts'
import { watchSigns } from './watchSigns.ts'

let held: Awaited<ReturnType<typeof holdBrowser>>
beforeAll(async () => {
  held = await holdBrowser()
})
afterAll(() => held.release())

it.each([
  ['does nothing', '', false],
  ['looks pressed', 'this.dataset.pressed = true; this.className = "pressed"', false],
  ['shows a tooltip', 'this.insertAdjacentHTML("afterend", "<i role=tooltip>Order</i>")', false],
  ['changes a text', 'this.textContent = "Ordered"', true],
  ['focuses a field', 'this.nextElementSibling.focus()', true],
  ['changes a text after a delay', 'setTimeout(() => (this.textContent = "Ordered"), 300)', true],
])('detects whether a click has an effect if the button %s: %s', async (_, onclick, isHeard) => {
  const page = await held.browser.newPage()
  await page.setContent(`<button onclick='${onclick}'>Order</button><input>`)
  const patienceMs = isHeard ? undefined : 500
  expect(await watchSigns(page).hasEffect(() => page.click('button'), patienceMs)).toBe(isHeard)
})
