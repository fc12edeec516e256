import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useLinger } from '../../frame/util/useLinger.ts'
import { HoldChildrenWhileHidden } from '../chrome/PanelActivity.tsx'
import { subscribeDismissAll } from './dismissAll.ts'
import { useFocusWhileVisible } from './useFocusWhileVisible.ts'
import { useOverlayStack } from './useOverlayStack.ts'

export interface OverlaySurfaceProps {
  open: boolean
  /**
   * Called when the overlay has faded out. `dismissAll` only hides overlays that have this callback, which
   * must then also close them in their store.
   */
  onExited?: () => void
  /** `contained` covers only the nearest positioned ancestor. */
  mode?: 'fixed' | 'contained'
  instantEnter?: boolean
  children: ReactNode
}

const FADE_MS = 150
const FIXED_Z_INDEX = 40

/** The layer of a screen that covers the workspace. It keeps showing its last content while it fades out. */
export function OverlaySurface({ open, onExited, children, ...layer }: OverlaySurfaceProps) {
  const [isDismissed, setIsDismissed] = useState(false)
  if (isDismissed && !open) setIsDismissed(false)
  const isVisible = open && !isDismissed
  const isMounted = useLinger(isVisible, FADE_MS)

  const isDismissable = open && onExited !== undefined
  useEffect(
    () => (isDismissable ? subscribeDismissAll(() => setIsDismissed(true)) : undefined),
    [isDismissable],
  )

  const wasMounted = useRef(isMounted)
  const tellExit = useEffectEvent(() => onExited?.())
  useEffect(() => {
    if (wasMounted.current && !isMounted) tellExit()
    wasMounted.current = isMounted
  }, [isMounted])

  if (!isMounted) return null
  return (
    <Layer isVisible={isVisible} {...layer}>
      <HoldChildrenWhileHidden visible={open}>{children}</HoldChildrenWhileHidden>
    </Layer>
  )
}

function Layer({
  isVisible,
  mode = 'fixed',
  instantEnter = false,
  children,
}: Omit<OverlaySurfaceProps, 'open'> & { isVisible: boolean }) {
  const isFixed = mode === 'fixed'
  const { level, isCovered } = useOverlayStack(isFixed && isVisible)
  const ref = useFocusWhileVisible(isVisible)
  return (
    <div
      ref={ref}
      tabIndex={-1}
      inert={!isVisible || isCovered}
      data-overlay-surface=""
      data-overlay-visible={isVisible ? '' : undefined}
      data-covered={isCovered || undefined}
      className={`inset-0 flex flex-col bg-content transition-opacity duration-150 outline-none ${isFixed ? 'fixed bottom-[var(--keyboard-height,0px)] p-(--frame-padding)' : 'absolute z-30'} ${isVisible ? '' : 'opacity-0'} ${instantEnter ? '' : 'starting:opacity-0'}`}
      style={isFixed ? { zIndex: FIXED_Z_INDEX + level } : undefined}
    >
      {children}
    </div>
  )
}
