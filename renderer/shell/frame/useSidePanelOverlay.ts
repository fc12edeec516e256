import { useState } from 'react'
import { useLinger } from '../../frame/util/useLinger.ts'
import type { SideSlot } from './shellSizes.ts'
import { useAfterTwoFrames } from './useAfterTwoFrames.ts'

const EXIT_MS = 300

/**
 * Returns the side panel that floats over the content. A closing panel keeps floating until it has slid out,
 * but a panel that has enough room again is docked at once.
 */
export function useSidePanelOverlay(needed: SideSlot | undefined, isAnyWanted: boolean) {
  const [lastSlot, setLastSlot] = useState(needed)
  if (isAnyWanted && lastSlot !== needed) setLastSlot(needed)
  const isMounted = useLinger(needed !== undefined, EXIT_MS)
  const isReady = useAfterTwoFrames(needed !== undefined)
  return { slot: isMounted ? lastSlot : undefined, isReady }
}
