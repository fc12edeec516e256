import type { DeviceActionRequest } from '../../../contracts/records/hosts/device.ts'

type Point = { x: number; y: number }
export type ScreenPress = Point & { at: number; frameId: string }

const TAP_SLOP = 0.02
const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))

/**
 * Returns a pointer's position relative to the picture, from 0 to 1. Clamped, because the pointer may have
 * left the picture.
 */
export const normalizedScreenPoint = (
  { left, top, width, height }: Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>,
  { clientX, clientY }: { clientX: number; clientY: number },
): Point => ({
  x: clamp((clientX - left) / width, 0, 1),
  y: clamp((clientY - top) / height, 0, 1),
})

/**
 * Converts a press to a tap or swipe. The request contains the id of the picture that the user saw, because
 * the device's screen may look different by now.
 */
export function screenGesture(start: ScreenPress, end: Point & { at: number }): DeviceActionRequest {
  const { frameId } = start
  if (Math.hypot(end.x - start.x, end.y - start.y) <= TAP_SLOP) {
    return { kind: 'tap', frameId, x: end.x, y: end.y }
  }
  const durationMs = Math.round(clamp(end.at - start.at, 100, 2000))
  return { kind: 'swipe', frameId, x: start.x, y: start.y, endX: end.x, endY: end.y, durationMs }
}
