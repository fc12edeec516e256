/** What the browser reports about its viewports, in pixels. */
export interface ViewportReading {
  isAndroid: boolean
  innerWidth: number
  innerHeight: number
  rootHeight: number
  visual: { height: number; offsetTop: number; pageTop: number; scale: number }
}

/** Smaller differences between two heights come from rounding, and not from the keyboard. */
const NOISE_PX = 2

/**
 * Computes how much the on-screen keyboard hides, compared to the tallest viewport since the device was
 * turned. On iOS, the keyboard covers the page, and content must be lifted. On Android, the page may shrink
 * instead, and nothing must be lifted.
 */
export function keyboardGeometry(
  reading: ViewportReading,
  earlier?: { innerWidth: number; baselineExtent: number },
) {
  const { isAndroid, innerWidth, innerHeight, rootHeight, visual } = reading
  const earlierBaseline = earlier?.innerWidth === innerWidth ? earlier.baselineExtent : 0
  // Pinch zoom also makes the viewport smaller, without a keyboard.
  const isMagnified = visual.scale > 1
  const visualTop = isMagnified ? 0 : Math.max(0, visual.offsetTop, isAndroid ? visual.pageTop : 0)
  const visualBottom = visual.height * visual.scale + visualTop
  const cappedRoot =
    rootHeight > 0 && innerHeight > 0 ? Math.min(rootHeight, innerHeight) : innerHeight || rootHeight
  const layoutHeight = (isAndroid ? innerHeight || rootHeight : cappedRoot) || visual.height
  const baselineExtent = Math.max(earlierBaseline, innerHeight, cappedRoot, visualBottom)
  const layoutResizeOffset = aboveNoise(baselineExtent - layoutHeight)
  const layoutResizedForKeyboard = isAndroid && layoutResizeOffset > 0
  return {
    innerWidth,
    baselineExtent,
    visualTop,
    visualBottom,
    layoutHeight,
    layoutResizeOffset,
    layoutResizedForKeyboard,
    liftOffset: layoutResizedForKeyboard ? 0 : aboveNoise(layoutHeight - visualBottom),
    visibilityOffset: layoutResizedForKeyboard
      ? layoutResizeOffset
      : aboveNoise(baselineExtent - visualBottom),
  }
}

const aboveNoise = (pixels: number): number => (pixels > NOISE_PX ? Math.round(pixels) : 0)
