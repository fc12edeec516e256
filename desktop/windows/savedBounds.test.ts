/*
 * Checks which bounds are kept when a window is maximized, using a temporary file, and which saved
 * positions are corrected to fit a screen.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { boundsWithinReach } from './boundsWithinReach.ts'
import { openSavedBounds } from './savedBounds.ts'

it('restores a maximised window on the screen that it filled', () => {
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-bounds-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const bounds = openSavedBounds(join(folder, 'bounds.json'))
  const place = { left: 100, top: 80, width: 900, height: 700 }
  const filled = { windowState: 'maximized', top: 0, width: 1920, height: 1080 }
  bounds.save('main', { ...place, windowState: 'normal' })
  bounds.save('main', { ...filled, left: 0 })
  expect(bounds.of('main')).toEqual({ ...place, isMaximized: true })
  // The saved left edge of 100 is not on this screen, which spans 1920 to 3840, so the position
  // becomes the screen's corner. The size stays 900 by 700, because the window needs it when it is
  // no longer maximized.
  bounds.save('main', { ...filled, left: 1920 })
  expect(bounds.of('main')).toEqual({ ...place, left: 1920, top: 0, isMaximized: true })
})

const laptop = { x: 0, y: 25, width: 1440, height: 875 }
const size = { width: 900, height: 700 }

// The last value is the corrected position, or undefined if the bounds may stay as they are.
// Beyond the right edge, the window is aligned with that edge: 1440 - 900 = 540.
it.each([
  ['is kept if it is within the screen', { left: 100, top: 80 }, undefined],
  ['is kept if the window is partly off the screen', { left: -600, top: 500 }, undefined],
  ["is kept if only the window's border is above the screen", { left: -8, top: 17 }, undefined],
  [
    'is corrected if it is beyond the right edge of the screen',
    { left: 2000, top: 80 },
    { left: 540, top: 80 },
  ],
  [
    'is corrected if it is beyond the left edge of the screen',
    { left: -1900, top: 80 },
    { left: 0, top: 80 },
  ],
  ['is corrected if the title bar is above the screen', { left: 100, top: -400 }, { left: 100, top: 25 }],
])('the saved position of a window %s', (_name, place, moved) => {
  expect(boundsWithinReach({ ...place, ...size }, laptop)).toEqual(moved && { ...moved, ...size })
})
