/*
 * Checks how `pageMetrics` limits the density of a page's picture, and that zoom changes the
 * reported size but not the picture's.
 */
import { expect, it } from 'vitest'
import { pageMetrics } from './pageMetrics.ts'

const phone = { width: 390, height: 640, pixelRatio: 3 }

it.each([
  ['a plain screen', { width: 800, height: 600, pixelRatio: 1 }, {}, 1],
  ['a dense screen', { width: 800, height: 600, pixelRatio: 2 }, {}, 2],
  ['a large window on a dense screen', { width: 2000, height: 1000, pixelRatio: 2 }, {}, 1],
  ['a phone that another device mirrors', phone, { isMirrored: true }, 2],
])('uses a pixel ratio of $3 to draw a page for %s', (_name, size, look, density) => {
  const { drawn, ...metrics } = pageMetrics(size, look)
  // Rounded because the phone's density is a fraction: the limit for mirrored pages allows
  // √(1,000,000 / (390 × 640)) ≈ 2.0016, which is less than its pixel ratio of 3.
  expect(Math.round(metrics.density)).toBe(density)
  expect(drawn.width).toBe(Math.round(size.width * metrics.density))
})

it('lays out a zoomed page in less space, but draws it at full size', () => {
  const { told, drawn } = pageMetrics({ width: 800, height: 600, pixelRatio: 2 }, { zoom: 2 })
  expect(told).toMatchObject({ width: 400, height: 300, deviceScaleFactor: 4, scale: 4 })
  expect(drawn).toEqual({ width: 1600, height: 1200 })
})
