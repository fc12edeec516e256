import type { Bounds } from '../../frame/util/clamp.ts'

export type ResizeKind = 'sidebar' | 'panel' | 'panel-bottom' | 'git-panel'
export type ShellSizes = Record<ResizeKind, number>

type SizeRule = Bounds & { key: string; initial: number; axis: 'x' | 'y'; grows: 1 | -1 }

/**
 * Sizes in pixels. `grows` is the direction in which the user drags the edge to enlarge the sidebar or panel.
 */
export const SIZE_RULES: Record<ResizeKind, SizeRule> = {
  sidebar: { key: 'quorvane-sidebar-width', initial: 350, min: 240, max: 500, axis: 'x', grows: 1 },
  panel: { key: 'quorvane-panel-width', initial: 480, min: 320, max: 1100, axis: 'x', grows: -1 },
  'panel-bottom': { key: 'quorvane-panel-height', initial: 300, min: 200, max: 500, axis: 'y', grows: -1 },
  'git-panel': { key: 'quorvane-git-panel-width', initial: 350, min: 280, max: 900, axis: 'x', grows: -1 },
}

export const MIN_MAIN_WIDTH = 540
/**
 * The minimum height of the main area, including the title bar. In a low window, the panel below it therefore
 * gets less height than the user has set.
 */
export const MIN_MAIN_HEIGHT = 300
/** The width that a floating panel leaves free, so that the user still sees the content below it. */
const OVERLAY_MARGIN = 80

/**
 * Returns the limits for resizing a panel. Within these limits, a docked panel stays docked, and a floating
 * one keeps floating. `cap` is the largest size of a docked panel.
 */
export function resolvePanelResizeBounds(own: Bounds, overlay: Bounds | undefined, cap = Infinity): Bounds {
  if (!overlay) return { min: own.min, max: Math.max(own.min, Math.min(own.max, cap)) }
  const max = Math.min(own.max, overlay.max)
  return { min: Math.min(max, Math.max(own.min, overlay.min)), max }
}

export type SideSlot = 'panel' | 'git-panel'

/** Returns the side panel that must float, because the main area would be too narrow beside a docked one. */
export function floatingSideSlot(
  roomBesideSidebar: number,
  openSlots: readonly SideSlot[],
  sizes: ShellSizes,
): SideSlot | undefined {
  const left = openSlots.reduce((room, slot) => room - sizes[slot], roomBesideSidebar)
  return left < MIN_MAIN_WIDTH ? openSlots[0] : undefined
}

export function overlayWidthRange(shellWidth: number, roomBesideSidebar: number, isCompact: boolean): Bounds {
  return {
    min: roomBesideSidebar - MIN_MAIN_WIDTH + 1,
    max: isCompact ? shellWidth : Math.max(MIN_MAIN_WIDTH, shellWidth - OVERLAY_MARGIN),
  }
}
