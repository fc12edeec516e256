import type { BottomDockSlot, BottomPanelDocks } from '../../state/panels/panelState.ts'

export type BottomDockPlan = Record<BottomDockSlot, 'sized' | 'flexible' | null> & {
  /** The docked tab that the user resizes by dragging the left divider. Null if there is no such divider. */
  leftDivider: BottomDockSlot | null
  hasRightDivider: boolean
  /**
   * Whether the terminal and two docked tabs are open, although there is room for only two of the three. The
   * left tab must then be closed.
   */
  isOverfull: boolean
}

/**
 * Decides which parts of the bottom row keep their chosen size, and which fill the rest. A single tab without
 * a terminal also keeps its size, so that there is room for another tab.
 */
export function planBottomDock(
  docks: BottomPanelDocks,
  hasTerminal: boolean,
  filledLast: BottomDockSlot | null,
): BottomDockPlan {
  const isFull = docks.left !== null && docks.right !== null
  const isOverfull = hasTerminal && isFull
  if (hasTerminal) {
    const left = docks.left && !isOverfull ? 'sized' : null
    const right = docks.right && 'sized'
    return { left, right, leftDivider: left && 'left', hasRightDivider: right !== null, isOverfull }
  }
  if (!docks.left && !docks.right) {
    return { left: null, right: null, leftDivider: null, hasRightDivider: false, isOverfull }
  }
  const isLeftSized = isFull ? filledLast !== 'left' : docks.left !== null
  return {
    left: isLeftSized ? 'sized' : 'flexible',
    right: isLeftSized ? 'flexible' : 'sized',
    leftDivider: isLeftSized ? 'left' : 'right',
    hasRightDivider: false,
    isOverfull,
  }
}
