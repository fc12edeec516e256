export interface SheetDrag {
  pointerId: number
  startY: number
  lastY: number
  wasExpanded: boolean
}

export type SheetDragEnd = 'close' | 'expand' | 'collapse' | 'stay'

const UPWARD_GIVE = 0.2
const MOST_UPWARD_PX = 28

/** How far the sheet follows the finger: freely down, a little up. */
export const dragOffset = (delta: number): number =>
  delta >= 0 ? delta : Math.max(delta * UPWARD_GIVE, -MOST_UPWARD_PX)

/** Returns what happens when the user releases the sheet's grabber. */
export function endOfDrag({ startY, lastY, wasExpanded }: SheetDrag, isFullScreen: boolean): SheetDragEnd {
  const delta = lastY - startY
  if (isFullScreen) return delta > 120 ? 'close' : 'stay'
  if (delta > (wasExpanded ? 140 : 80)) return 'close'
  if (delta < -56) return 'expand'
  return wasExpanded && delta > 48 ? 'collapse' : 'stay'
}
