import { expect, onTestFinished, vi } from 'vitest'
import { cdp } from 'vitest/browser'
import { refreshViewportAttributes } from '../runtime/values/viewport.ts'

/*
 * Sends real pointer and touch input, for tests that depend on what the browser scrolls, captures and clicks.
 */

/**
 * Returns the middle of an element, or a point beside it, in the coordinates of the browser window. These
 * differ from the page's own, because tests run in a scaled frame.
 */
export function placeOf(target: Element, dx = 0, dy = 0): { x: number; y: number } {
  const frame = window.frameElement!.getBoundingClientRect()
  const scale = frame.width / innerWidth
  const box = target.getBoundingClientRect()
  return {
    x: frame.left + (box.left + box.width / 2 + dx) * scale,
    y: frame.top + (box.top + box.height / 2 + dy) * scale,
  }
}

/**
 * Drags one element onto another. Releases it only once the page has noticed the target, because on a busy
 * machine a whole drag may fit between two frames.
 */
export async function dragOnto(source: Element, target: Element, isOver: () => boolean): Promise<void> {
  const [start, end] = [placeOf(source), placeOf(target)]
  const send = (type: string, at: { x: number; y: number }, buttons: number) =>
    cdp().send('Input.dispatchMouseEvent', { type, ...at, button: 'left', buttons, clickCount: 1 } as never)
  await send('mouseMoved', start, 0)
  await send('mousePressed', start, 1)
  await send('mouseMoved', { x: (start.x + end.x) / 2, y: (start.y + end.y) / 2 }, 1)
  await send('mouseMoved', end, 1)
  await expect.poll(isOver).toBe(true)
  await send('mouseReleased', end, 0)
}

/** Simulates a browser that has only touch input, until the test ends. */
export function enterTablet(): void {
  globalThis.quorvane = { arch: 'web' }
  const matchMedia = vi.spyOn(window, 'matchMedia').mockImplementation((query) => {
    const matches = query.includes('coarse')
    return { matches, addEventListener() {}, removeEventListener() {} } as unknown as MediaQueryList
  })
  refreshViewportAttributes()
  onTestFinished(() => {
    delete globalThis.quorvane
    matchMedia.mockRestore()
    refreshViewportAttributes()
  })
}
