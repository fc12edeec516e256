import type { LiveBounds } from './savedBounds.ts'

export type Area = { x: number; y: number; width: number; height: number }
type Place = Omit<LiveBounds, 'windowState'>

/** The part of a title bar that must be visible to drag the window. */
const GRIP = { width: 80, height: 20 }

/** If the window's title bar can't be reached, returns a position on the screen. Otherwise undefined. */
export function boundsWithinReach(window: Place, screen: Area): Place | undefined {
  const right = screen.x + screen.width
  const bottom = screen.y + screen.height
  const isInReach =
    window.left + window.width > screen.x + GRIP.width &&
    window.left < right - GRIP.width &&
    window.top > screen.y - GRIP.height &&
    window.top < bottom - GRIP.height
  if (isInReach) return undefined
  const width = Math.min(window.width, screen.width)
  const height = Math.min(window.height, screen.height)
  return {
    left: Math.max(screen.x, Math.min(window.left, right - width)),
    top: Math.max(screen.y, Math.min(window.top, bottom - height)),
    width,
    height,
  }
}
