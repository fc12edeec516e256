import type { BrowserDeviceEmulation } from '../../renderer/contracts/records/hosts/browser.ts'

export type PageSize = { width: number; height: number; pixelRatio: number }

/** Before anybody has looked at a page. */
export const FIRST_PAGE_SIZE: PageSize = { width: 1280, height: 800, pixelRatio: 1 }

/** A page that is zoomed in has less room, and is drawn larger. */
export function pageMetrics(size: PageSize, zoom: number, emulated?: BrowserDeviceEmulation) {
  if (emulated) {
    const { width, height, deviceScaleFactor, mobile } = emulated
    return { width, height, deviceScaleFactor, mobile }
  }
  return {
    width: Math.max(1, Math.round(size.width / zoom)),
    height: Math.max(1, Math.round(size.height / zoom)),
    deviceScaleFactor: size.pixelRatio * zoom,
    mobile: false,
  }
}
