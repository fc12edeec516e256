import type { BrowserDeviceEmulation } from '../../renderer/contracts/records/hosts/browser.ts'
import type { PageSize } from '../../renderer/contracts/wire/frames.ts'

/** The size of a page until a client shows it. */
export const FIRST_PAGE_SIZE: PageSize = { width: 1280, height: 800, pixelRatio: 1 }

/**
 * The maximum number of pixels in a page's picture, unless the area that shows the page has more. With more
 * pixels, the page would scroll too slowly.
 */
const MOST_PIXELS = 2_000_000
/**
 * The maximum number of pixels in a page's picture if a remote client shows the page, too, unless the area
 * that shows it has more. It is lower, because sending a picture takes longer than drawing it.
 */
const MOST_MIRRORED_PIXELS = 1_000_000

type Look = {
  zoom?: number
  emulated?: BrowserDeviceEmulation | undefined
  /**
   * Whether a remote client shows the page, too. The picture is then smaller, because it is sent over a
   * network.
   */
  isMirrored?: boolean
}

/**
 * Returns the size that is reported to the page, and the size of its picture. On dense screens, the picture
 * has `density` pixels for each pixel of the window, as far as that is fast enough. If the page is zoomed in,
 * the reported size is smaller.
 */
export function pageMetrics(size: PageSize, { zoom = 1, emulated, isMirrored = false }: Look) {
  const { width, height } = emulated ?? size
  const pixelRatio = size.pixelRatio * (emulated?.scale ?? 1)
  const affordable = Math.sqrt((isMirrored ? MOST_MIRRORED_PIXELS : MOST_PIXELS) / (width * height))
  const density = Math.max(1, Math.min(pixelRatio, affordable))
  const drawn = { width: Math.round(width * density), height: Math.round(height * density) }
  if (emulated) {
    const { deviceScaleFactor, mobile } = emulated
    return { told: { width, height, deviceScaleFactor, scale: density, mobile }, drawn, density }
  }
  return {
    told: {
      width: Math.max(1, Math.round(width / zoom)),
      height: Math.max(1, Math.round(height / zoom)),
      deviceScaleFactor: pixelRatio * zoom,
      scale: zoom * density,
      mobile: false,
    },
    drawn,
    density,
  }
}
