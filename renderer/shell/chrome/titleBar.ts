import type { CSSProperties } from 'react'
import { isMacPlatform, isWindowsPlatform } from '../../runtime/bridge.ts'
import { hasDesktopPreload } from '../../runtime/hostObjects.ts'

/** Reserves space for the macOS window buttons. */
export const TRAFFIC_LIGHT_SPACER_CLASS = 'w-[68px] shrink-0'
/** Marks a header that leaves space for the macOS window buttons while no sidebar is below them. */
export const MAC_TRAFFIC_LIGHT_PAD_CLASS = 'quorvane-mac-traffic-light-pad'

const BESIDE_TITLE_BAR = '100vw - env(titlebar-area-x, 0px) - env(titlebar-area-width, 100vw)'

/** Whether the window's buttons are in our own top bar, on its left. */
export const hasMacTrafficLights = (): boolean => hasButtonsInside() && isMacPlatform()

/** Whether the window's buttons cover the top right corner of the page. */
export const hasWindowControlsOverlay = (): boolean => hasButtonsInside() && !isMacPlatform()

/**
 * Whether the window's buttons lie over the page. In a window with a native frame, they are in that frame.
 */
function hasButtonsInside(): boolean {
  const { windowControlsOverlay } = navigator as { windowControlsOverlay?: { visible: boolean } }
  return hasDesktopPreload() && windowControlsOverlay?.visible === true
}

export function titleBarHeight(): string {
  return hasDesktopPreload() ? 'env(titlebar-area-height, 32px)' : 'var(--title-bar-height)'
}

/** Styles of a bar that reaches the window's top right corner. */
export function titleBarAreaStyle(): CSSProperties {
  const height = titleBarHeight()
  if (!hasDesktopPreload() || isMacPlatform()) return { height }
  const paddingRight = isWindowsPlatform()
    ? `max(calc(1rem + 4px), calc(${BESIDE_TITLE_BAR} + 4px))`
    : `max(1rem, calc(${BESIDE_TITLE_BAR}))`
  return { height, paddingRight }
}
