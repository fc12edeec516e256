/*
 * Renders the sidebar column from a collapse state that its caller passes in, and connects it to
 * the hooks for resizing, focus, back navigation and closing. Docked, it takes part in the layout
 * and has a resize handle beside it. As an overlay, it is fixed above a backdrop, while an empty
 * block of the collapsed width keeps its place in the row. An overlay first renders off screen,
 * slides in once two frames have passed, and stays mounted while it slides out.
 */
import { type KeyboardEvent, type ReactNode, useRef } from 'react'
import { useClosedByBack } from '../../frame/controls/closedByBack.ts'
import { t } from '../../frame/text/t.ts'
import { isComposing } from '../../frame/util/isComposing.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { useSidebarOverlayStore } from '../../state/panels/useSidebarOverlayStore.ts'
import { hasMacTrafficLights, titleBarHeight } from '../chrome/titleBar.ts'
import { useGlassOverlayTracking } from './glass.ts'
import { useAfterTwoFrames } from './useAfterTwoFrames.ts'
import { useCloseAfterChoice } from './useCloseAfterChoice.ts'
import { useFloatingRegionFocus } from './useFloatingRegionFocus.ts'
import { useShellPanelResize } from './useShellPanelResize.ts'
import type { SidebarCollapse } from './useSidebarCollapse.ts'

type Props = {
  state: SidebarCollapse
  /**
   * An overlay reserves this width in the layout, so the content doesn't shift when the sidebar
   * floats out of its rail.
   */
  collapsedWidth: number
  /** Whether the sidebar is the only thing on a phone's screen. */
  fillsWindow: boolean
  header: ReactNode
  handleTop: string
  children: ReactNode
}

/** The left column: docked, collapsed to a rail, or over the content in a narrow window. */
export function ShellSidebar({ state, collapsedWidth, fillsWindow, header, handleTop, children }: Props) {
  const { isCollapsed, isOverlay, closingOverlay, collapse } = state
  const isCompact = useCompactLayout()
  const skipTransition = useSidebarOverlayStore((sidebar) => sidebar.skipTransition)
  const columnRef = useRef<HTMLElement>(null)
  // A drag writes the width straight to this element, so the ref must stay on the same element
  // that gets `size` in its style.
  const { size, handleProps } = useShellPanelResize('sidebar', [columnRef])
  const hasEntered = useAfterTwoFrames(isOverlay)
  useGlassOverlayTracking(columnRef)

  // Turns false as soon as closing starts, so that the hooks below let go before the slide-out
  // ends. In the compact layout, none of them act.
  const liesOverPage = isOverlay && !closingOverlay && !isCompact
  const leaveForChosen = useCloseAfterChoice(liesOverPage, collapse)
  useClosedByBack(liesOverPage, collapse)
  // Waits until the sidebar has entered, because focus would otherwise move to an element that is
  // still off screen.
  useFloatingRegionFocus(columnRef, liesOverPage && hasEntered)
  const isRail = isCollapsed && !isOverlay
  const isOffScreen = isOverlay && (closingOverlay || !hasEntered)
  // An overlay is still only for its first frames, while it is placed at its starting position.
  // Closing leaves `hasEntered` true, so the slide-out isn't marked as still.
  const isStill = skipTransition || (isOverlay ? !hasEntered : isCompact)

  function closeOnEscape(event: KeyboardEvent) {
    // A control inside the sidebar that has already handled Escape keeps it, and during text
    // composition the key belongs to the input method.
    if (!isOverlay || event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return
    // Elements below the sidebar also listen for Escape, and must not handle the same press.
    event.preventDefault()
    collapse()
  }

  // A rail of width 0 shows nothing but stays mounted, so it is made inert to keep the focus out
  // of it.
  const isAway = isRail && collapsedWidth === 0
  return (
    <>
      {isOverlay && (
        <>
          <div
            aria-hidden
            className={`fixed inset-0 z-31 bg-backdrop transition-opacity duration-200 ${closingOverlay ? 'opacity-0' : ''}`}
            onClick={collapse}
          />
          <div className="shrink-0" style={{ width: collapsedWidth }} />
        </>
      )}
      <aside
        ref={columnRef}
        tabIndex={isOverlay ? -1 : undefined}
        inert={isAway}
        data-still={isStill || undefined}
        data-floating={isOverlay || undefined}
        className={`quorvane-shell-sidebar quorvane-sidebar-aside flex h-full shrink-0 flex-col overflow-hidden outline-none ${isAway ? 'invisible' : ''} ${isOverlay ? 'fixed inset-y-0 left-0 z-35 max-w-[85vw] pt-[var(--frame-top,0px)] pb-[var(--frame-bottom,0px)] pl-[var(--frame-left,0px)] shadow-overlay' : ''} ${isOffScreen ? '-translate-x-full' : ''}`}
        style={{ width: fillsWindow ? '100%' : isRail ? collapsedWidth : size }}
        onKeyDown={closeOnEscape}
        onClick={leaveForChosen}
      >
        {header && (!isRail || hasMacTrafficLights()) && (
          <div
            className={`shrink-0 ${isOverlay ? 'quorvane-overlay-header--no-drag' : 'quorvane-window-drag'} ${isRail ? '' : 'min-w-[240px]'}`}
            style={fillsWindow ? undefined : { height: titleBarHeight() }}
          >
            {header}
          </div>
        )}
        <div className="min-h-0 flex-1">{children}</div>
      </aside>
      {!isCompact && !isCollapsed && !isOverlay && (
        <div
          {...handleProps}
          aria-label={t('Resize sidebar')}
          className="quorvane-resize-handle"
          style={{ marginTop: handleTop }}
        />
      )}
    </>
  )
}
