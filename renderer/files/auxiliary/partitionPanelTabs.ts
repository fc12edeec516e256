import type { RightPanelTab } from '../../state/panels/panelState.ts'

/** `lock` is the button that makes the panel follow the focused thread. */
export type StripItem = RightPanelTab | 'lock'

/**
 * The buttons of the tab strip that move into its menu when space is short, in this order. All others always
 * stay visible.
 */
const PANEL_TAB_OVERFLOW_ORDER: readonly StripItem[] = [
  'lock',
  'browser',
  'notes',
  'ports',
  'usage',
  'terminal',
  'files',
  'git',
  'devices',
  'subagent',
  'docks',
]

const GAP_PX = 2

/**
 * Decides which buttons fit into the tab strip, and which go into its menu. `buttonPx` varies, because
 * buttons are larger on touch screens and with large text.
 */
export function partitionPanelTabs(items: readonly StripItem[], width: number | undefined, buttonPx = 24) {
  const slots =
    width === undefined ? Infinity : Math.max(0, Math.floor((width + GAP_PX) / (buttonPx + GAP_PX)))
  if (items.length <= slots) return { visible: items, overflowed: [], showTrigger: false }
  const movable = PANEL_TAB_OVERFLOW_ORDER.filter((item) => items.includes(item))
  const freeSlots = slots - (items.length - movable.length)
  const leaving = movable.slice(0, movable.length - Math.max(0, freeSlots - 1))
  return {
    visible: items.filter((item) => !leaving.includes(item)),
    overflowed: items.filter((item) => leaving.includes(item)),
    showTrigger: freeSlots > 0,
  }
}
