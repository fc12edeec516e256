import { expect, onTestFinished, vi } from 'vitest'
import { cdp } from 'vitest/browser'
import { refreshViewportAttributes } from '../runtime/values/viewport.ts'

/* For tests that need a real pointer or finger: the browser decides what it scrolls, captures and clicks. */

/** What the browser calls the middle of an element, or a place beside it: a test's page stands in a frame, scaled. */
export function placeOf(target: Element, dx = 0, dy = 0): { x: number; y: number } {
  const frame = window.frameElement!.getBoundingClientRect()
  const scale = frame.width / innerWidth
  const box = target.getBoundingClientRect()
  return {
    x: frame.left + (box.left + box.width / 2 + dx) * scale,
    y: frame.top + (box.top + box.height / 2 + dy) * scale,
  }
}

/** Lets go only when the page has noticed what is below: on a busy machine, a whole drag may fit between two frames. */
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

/** A browser that only fingers point in, until the test ends. */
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
