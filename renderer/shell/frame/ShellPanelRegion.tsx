import { type ReactNode, type RefObject, useRef, useState } from 'react'
import { useClosedByBack } from '../../frame/controls/closedByBack.ts'
import type { Bounds } from '../../frame/util/clamp.ts'
import { useLinger } from '../../frame/util/useLinger.ts'
import { useCloseOnEscape } from '../overlays/useCloseOnEscape.ts'
import { PanelMotionContext } from '../chrome/panelContexts.ts'
import { useFloatingRegionFocus } from './useFloatingRegionFocus.ts'
import { MIN_MAIN_HEIGHT, type ResizeKind, SIZE_RULES } from './shellSizes.ts'
import { useShellPanelResize } from './useShellPanelResize.ts'

type Props = {
  kind: Exclude<ResizeKind, 'sidebar'>
  isOpen: boolean
  ariaLabel: string
  mainRef: RefObject<HTMLElement | null>
  /** Set while the panel floats at the window's right edge. */
  overlay?: { isReady: boolean; top: string; range: Bounds; dismiss?: (() => void) | undefined } | undefined
  children: ReactNode
}

/**
 * How long a panel takes to open or close, in milliseconds. Slightly longer than the transitions in
 * `theme/shell.css`.
 */
const SETTLE_MS = { docked: 200, overlay: 350 }

/** A panel beside or below the main area. Its content keeps its full size while the panel slides. */
export function ShellPanelRegion({ kind, isOpen, ariaLabel, mainRef, overlay, children }: Props) {
  const regionRef = useCloseOnEscape(isOpen ? overlay?.dismiss : undefined, '[data-overlay]')
  const contentRef = useRef<HTMLDivElement>(null)
  const dismiss = overlay?.dismiss
  useClosedByBack(
    isOpen && dismiss !== undefined,
    () => dismiss?.(),
    // Whether a page covers the panel. That happens if the panel starts to float while the page is open, for
    // example when a tablet is turned. The back button must then close the page first.
    () => regionRef.current?.closest('[data-covered]') != null,
  )
  const { size, handleProps } = useShellPanelResize(kind, [regionRef, contentRef], {
    mainRef,
    overlayRange: overlay?.range,
  })
  const [wasOverlay, setWasOverlay] = useState(overlay !== undefined)
  if (isOpen && wasOverlay !== (overlay !== undefined)) setWasOverlay(!wasOverlay)

  const isShown = overlay ? overlay.isReady : isOpen
  useFloatingRegionFocus(regionRef, isOpen && dismiss !== undefined && overlay?.isReady === true)
  const isInMotion = useLinger(!isShown, overlay ? SETTLE_MS.overlay : SETTLE_MS.docked)
  // Disable the transition while a floating panel is placed off screen before it slides in, and when it
  // becomes a docked panel again after closing.
  const isStill = overlay ? isOpen && !isShown : !isOpen && wasOverlay
  const isBottom = kind === 'panel-bottom'
  const dimension = isBottom ? 'height' : 'width'
  const length = isBottom
    ? `min(${size}px, max(${SIZE_RULES[kind].min}px, 100dvh - var(--keyboard-height, 0px) - ${MIN_MAIN_HEIGHT}px))`
    : size
  const placement = overlay
    ? 'fixed top-[var(--frame-top,0px)] right-[var(--frame-right,0px)] bottom-[calc(var(--keyboard-height,0px)+var(--frame-bottom,0px))] z-33'
    : 'relative shrink-0'
  const border = isOpen && !overlay ? (isBottom ? 'border-t' : 'border-l') : ''

  return (
    <>
      {isOpen && !overlay && (
        <div
          {...handleProps}
          aria-label={ariaLabel}
          className={isBottom ? 'quorvane-resize-handle-horizontal' : 'quorvane-resize-handle'}
        />
      )}
      <div
        ref={regionRef}
        tabIndex={overlay && -1}
        inert={!isOpen}
        data-quorvane-panel=""
        data-shown={isShown || undefined}
        data-overlay={overlay && ''}
        data-still={isStill || undefined}
        className={`quorvane-panel-region overflow-clip border-border bg-content outline-none ${placement} ${border}`}
        style={{ [dimension]: isOpen || overlay ? length : 0, paddingTop: overlay?.top }}
      >
        {isOpen && overlay && (
          <div
            {...handleProps}
            aria-label={ariaLabel}
            className="quorvane-resize-handle-overlay"
            style={{ top: overlay.top }}
          />
        )}
        <div
          ref={contentRef}
          className={`quorvane-panel-content ${isBottom ? 'w-full' : 'h-full'}`}
          style={{ [dimension]: length }}
        >
          <PanelMotionContext value={isInMotion}>{children}</PanelMotionContext>
        </div>
      </div>
    </>
  )
}
