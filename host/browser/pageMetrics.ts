import type { BrowserDeviceEmulation } from '../../renderer/contracts/records/hosts/browser.ts'

export type PageSize = { width: number; height: number; pixelRatio: number }

/** Before anybody has looked at a page. */
export const FIRST_PAGE_SIZE: PageSize = { width: 1280, height: 800, pixelRatio: 1 }

/** What a page is told of its size, and how large it is drawn. One that is zoomed in has less room. */
export function pageMetrics(size: PageSize, zoom: number, emulated?: BrowserDeviceEmulation) {
  if (emulated) {
    const { width, height, deviceScaleFactor, mobile } = emulated
    return { told: { width, height, deviceScaleFactor, mobile }, drawn: { width, height } }
  }
  const { width, height, pixelRatio } = size
  return {
    told: {
      width: Math.max(1, Math.round(width / zoom)),
      height: Math.max(1, Math.round(height / zoom)),
      deviceScaleFactor: pixelRatio * zoom,
      scale: zoom,
      mobile: false,
    },
    drawn: { width: Math.round(width), height: Math.round(height) },
  }
}
