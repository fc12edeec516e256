/*
 * Checks the computed keyboard sizes against plain viewport readings, for iOS and Android.
 */
import { expect, it } from 'vitest'
import { keyboardGeometry } from './keyboardGeometry.ts'

it.each([
  ['measures a keyboard that covers the page', false, 800, 500, 0, [300, 300]],
  ['measures a keyboard that covers a scrolled page', false, 800, 500, 100, [200, 200]],
  ['measures a keyboard that has shrunk the page', true, 500, 500, 0, [0, 300]],
  ["doesn't mistake a rounding error for a keyboard", false, 800, 798, 0, [0, 0]],
  ["doesn't mistake a zoomed page for a keyboard", false, 800, 400, 250, [0, 0], 2],
])('%s', (_name, isAndroid, page, height, offsetTop, offsets, scale = 1) => {
  // Scrolled row: 500 + 100 = 600 is the visible bottom, and 800 - 600 leaves 200. Zoomed row: 400
  // × 2 = 800 fills the page, so both offsets are 0.
  const visual = { height, offsetTop, pageTop: 0, scale }
  const { liftOffset, visibilityOffset } = keyboardGeometry(
    { isAndroid, innerWidth: 400, innerHeight: page, rootHeight: page, visual },
    { innerWidth: 400, baselineExtent: 800 },
  )
  expect([liftOffset, visibilityOffset]).toEqual(offsets)
})

it.each([true, false])("doesn't mistake a rotated device for an open keyboard (Android: %s)", (isAndroid) => {
  const visual = { height: 400, offsetTop: 0, pageTop: 0, scale: 1 }
  const reading = { isAndroid, innerWidth: 800, innerHeight: 400, rootHeight: 400, visual }
  // The width went from 400 to 800, so the old baseline of 800 is dropped and 400 becomes the new
  // one.
  const turned = keyboardGeometry(reading, { innerWidth: 400, baselineExtent: 800 })
  expect(turned.visibilityOffset).toBe(0)
  // Passes the turned result on as the earlier reading: 400 - 150 = 250.
  const { liftOffset } = keyboardGeometry({ ...reading, visual: { ...visual, height: 150 } }, turned)
  expect(liftOffset).toBe(250)
})
