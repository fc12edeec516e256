import type { DeviceActionRequest } from '../../../contracts/records/hosts/device.ts'

type Point = { x: number; y: number }
export type ScreenPress = Point & { at: number; frameId: string }

const TAP_SLOP = 0.02
const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))

/** As shares of the picture, which may lie beside the pointer once that has left it. */
export const normalizedScreenPoint = (
  { left, top, width, height }: Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>,
  { clientX, clientY }: { clientX: number; clientY: number },
): Point => ({
  x: clamp((clientX - left) / width, 0, 1),
  y: clamp((clientY - top) / height, 0, 1),
})

/** The frame is the one that the user pressed on; the screen may show another by now. */
export function screenGesture(start: ScreenPress, end: Point & { at: number }): DeviceActionRequest {
  const { frameId } = start
  if (Math.hypot(end.x - start.x, end.y - start.y) <= TAP_SLOP) {
    return { kind: 'tap', frameId, x: end.x, y: end.y }
  }
  const durationMs = Math.round(clamp(end.at - start.at, 100, 2000))
  return { kind: 'swipe', frameId, x: start.x, y: start.y, endX: end.x, endY: end.y, durationMs }
}
