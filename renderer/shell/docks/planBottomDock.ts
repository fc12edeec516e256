import type { BottomDockSlot, BottomPanelDocks } from '../../state/panels/panelState.ts'

export type BottomDockPlan = Record<BottomDockSlot, 'sized' | 'flexible' | null> & {
  /** The slot that the divider after the left slot resizes. */
  leftDivider: BottomDockSlot | null
  hasRightDivider: boolean
  /** Whether all three are shown, although there is room for only two. The left tab must then leave. */
  isOverfull: boolean
}

/**
 * Decides which parts of the bottom row have a fixed share. A single tab without a terminal keeps its share,
 * too, and the rest stays free for another one.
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
