import type { BrowserFrameMetadata } from '../../contracts/wire/frames.ts'

export type PagePoint = { x: number; y: number }
type Box = Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>

/**
 * Converts a point in the window to a point on the page. Returns null for the empty bars beside the scaled
 * picture.
 */
export function mirrorPointToPage(
  box: Box | undefined,
  { deviceWidth, deviceHeight }: Pick<BrowserFrameMetadata, 'deviceWidth' | 'deviceHeight'>,
  x: number,
  y: number,
): PagePoint | null {
  if (!box || deviceWidth <= 0 || deviceHeight <= 0 || box.width <= 0 || box.height <= 0) return null
  const scale = Math.min(box.width / deviceWidth, box.height / deviceHeight)
  const point = {
    x: (x - box.left - (box.width - deviceWidth * scale) / 2) / scale,
    y: (y - box.top - (box.height - deviceHeight * scale) / 2) / scale,
  }
  const isInside = point.x >= 0 && point.y >= 0 && point.x <= deviceWidth && point.y <= deviceHeight
  return isInside ? point : null
}

const LINE_PX = 16

/** Converts wheel deltas to pixels. Some browsers report lines or pages. */
export function wheelPixels({ deltaX, deltaY, deltaMode }: WheelEvent, pageHeight: number) {
  const unit = deltaMode === WheelEvent.DOM_DELTA_LINE ? LINE_PX : deltaMode ? pageHeight : 1
  return { deltaX: deltaX * unit, deltaY: deltaY * unit }
}
