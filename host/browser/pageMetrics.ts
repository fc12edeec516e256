import type { BrowserDeviceEmulation } from '../../renderer/contracts/records/hosts/browser.ts'
import type { PageSize } from '../../renderer/contracts/wire/frames.ts'

/** Before anybody has looked at a page. */
export const FIRST_PAGE_SIZE: PageSize = { width: 1280, height: 800, pixelRatio: 1 }

/** With more of them, the page follows a scrolling hand too slowly. */
const MOST_PIXELS = 2_000_000
/** Over a network it takes longer than drawing does. */
const MOST_MIRRORED_PIXELS = 1_000_000

type Look = {
  zoom?: number
  emulated?: BrowserDeviceEmulation | undefined
  /** A client elsewhere gets the same pictures. */
  isMirrored?: boolean
}

/**
 * What a page is told of its size, and how large it is drawn: on dense screens with `density` pixels for one of the
 * window's, as far as that is quick enough. A page that is zoomed in has less room.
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
