/*
 * Checks when a side panel floats, and which limits resizing then has.
 */
import { expect, it } from 'vitest'
import { floatingSideSlot, overlayWidthRange, resolvePanelResizeBounds, SIZE_RULES } from './shellSizes.ts'

const sizes = { sidebar: 350, panel: 480, 'panel-bottom': 300, 'git-panel': 350 }

it('a side panel floats exactly when it would leave the main area too narrow', () => {
  // 1020 - 480 leaves exactly the minimum of 540, which is still enough.
  expect(floatingSideSlot(1020, ['panel'], sizes)).toBeUndefined()
  expect(floatingSideSlot(1019, ['panel'], sizes)).toBe('panel')
  expect(floatingSideSlot(100, [], sizes)).toBeUndefined()
})

it('resizing never turns a floating panel into a docked one, or the other way round', () => {
  // The minimum is 950 - 540 + 1 = 411. The overlay would allow 1220, but the panel's own maximum
  // is 1100.
  const floating = overlayWidthRange(1300, 950, false)
  expect(resolvePanelResizeBounds(SIZE_RULES.panel, floating)).toEqual({ min: 411, max: 1100 })
  expect(resolvePanelResizeBounds(SIZE_RULES.panel, undefined, 600)).toEqual({ min: 320, max: 600 })
})
