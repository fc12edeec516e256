/*
 * Checks the opacity steps of the loader's cells, the CSS generated from them and the cycle
 * durations.
 */
import { expect, it } from 'vitest'
import { pixelLoaderRules } from './pixelLoaderStyles.ts'
import { cellOpacities, cycleDuration, PIXEL_PATTERN_NAMES } from './pixelPatterns.ts'

it('the cells of the loading animation fade step by step', () => {
  expect(cellOpacities('waveLR', 0)).toEqual([1, 0.45, 0.08])
  expect(cellOpacities('orbit', 0)).toEqual([1, 0.45, 0.08, 0, 0, 0, 0, 0])
  expect(cellOpacities('pulse', 4)).toEqual([1, 1, 1, 1])
  const rules = pixelLoaderRules()
  // Three opacities split the cycle into thirds, and the final frame repeats the first one so that
  // the loop has no jump.
  expect(rules).toContain(
    '0.00% { opacity: 1; } 33.33% { opacity: 0.45; } 66.67% { opacity: 0.08; } 100% { opacity: 1; }',
  )
  // This cell stays at opacity 1 for the whole cycle, so it gets a fixed rule and no keyframes.
  expect(rules).not.toContain('pixel-anim-pulse-4')
  expect(rules).not.toContain('pixel-anim-corners-1')
  expect(PIXEL_PATTERN_NAMES).toHaveLength(17)
})

it('limits the speed of the loading animation', () => {
  expect(cycleDuration('waveLR', 160)).toBe(480)
  expect(cycleDuration('pulse', 160)).toBe(864)
  expect(cycleDuration('checker', 50)).toBe(160)
})
