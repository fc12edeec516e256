import { useState } from 'react'
import { useLinger } from '../../frame/util/useLinger.ts'
import type { SideSlot } from './shellSizes.ts'
import { useAfterTwoFrames } from './useAfterTwoFrames.ts'

const EXIT_MS = 300

/** The side panel that is drawn floating. One that closes slides out first; one that finds room docks at once. */
export function useSidePanelOverlay(needed: SideSlot | undefined, isAnyWanted: boolean) {
  const [lastSlot, setLastSlot] = useState(needed)
  if (isAnyWanted && lastSlot !== needed) setLastSlot(needed)
  const isMounted = useLinger(needed !== undefined, EXIT_MS)
  const isReady = useAfterTwoFrames(needed !== undefined)
  return { slot: isMounted ? lastSlot : undefined, isReady }
}
