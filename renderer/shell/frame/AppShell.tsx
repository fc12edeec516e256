/*
 * Lays out a page as a sidebar next to a content column, and decides whether a side panel is
 * docked or floats. The open side panels and the width left beside the sidebar go into
 * `floatingSideSlot`, which names at most one slot to float. `useSidePanelOverlay` turns that into
 * the slot that is rendered as floating and a ready flag, which the backdrop and the panel share,
 * so that they appear together. The sizes come from one store, so the width calculated here and
 * the resizing of panels use the same numbers.
 */
import { type ReactNode, useRef } from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { usePanelVisibility } from '../../state/panels/panelVisibility.ts'
import { useSidebarOverlayStore } from '../../state/panels/useSidebarOverlayStore.ts'
import { hasMacTrafficLights, titleBarAreaStyle, titleBarHeight } from '../chrome/titleBar.ts'
import { ShellPanelRegion } from './ShellPanelRegion.tsx'
import { ShellSidebar } from './ShellSidebar.tsx'
import { floatingSideSlot, overlayWidthRange, type SideSlot } from './shellSizes.ts'
import { useShellSizes } from './useShellPanelResize.ts'
import { useShellWidthWatch } from './useShellWidthWatch.ts'
import { ALWAYS_EXPANDED_SIDEBAR, useSidebarCollapse } from './useSidebarCollapse.ts'
import { useSidePanelOverlay } from './useSidePanelOverlay.ts'

export interface AppShellProps {
  sidebar: ReactNode
  sidebarHeader?: ReactNode
  content: ReactNode
  contentHeader?: ReactNode
  /** The panel beside or below the main area. It isn't rendered without content. */
  rightPanel?: ReactNode
  gitPanel?: ReactNode
  /**
   * Whether `rightPanel` is open. By default, this follows the workspace's own panels. If this property is
   * set, `gitPanel` stays closed.
   */
  rightPanelOpen?: boolean | undefined
  /**
   * If unset, the user's `terminalPosition` setting decides.
   */
  rightPanelPlacement?: 'right' | 'bottom' | undefined
  rightPanelResizeLabel?: string | undefined
  /** Keeps the sidebar and panels docked, however narrow the window is. */
  forceSidebarExpanded?: boolean | undefined
  /**
   * Used to dismiss a floating panel if `onDismissRightOverlay` isn't given.
   */
  onRequestClosePanels?: (() => void) | undefined
  /** Closes a floating right panel. Called when the user clicks beside the panel or presses Escape. */
  onDismissRightOverlay?: (() => void) | undefined
  /**
   * Has an effect only in the compact layout, where the sidebar then fills the window and the
   * content column is hidden.
   */
  compactHome?: boolean | undefined
  mobileNavigation?: boolean | undefined
}

/**
 * The width in pixels that a collapsed or floating sidebar still takes from the row in a wide
 * layout. In the compact layout it takes none.
 */
const RAIL_WIDTH = 48

/** The frame of every page: a sidebar, the main area, and the panels beside and below it. */
export function AppShell(props: AppShellProps) {
  const { sidebarHeader, contentHeader, rightPanel, gitPanel, forceSidebarExpanded: isForced = false } = props
  const shellRef = useRef<HTMLDivElement>(null)
  const mainRef = useRef<HTMLElement>(null)
  const isCompact = useCompactLayout()
  const isPhoneHome = isCompact && props.compactHome === true
  const sizes = useShellSizes()
  useShellWidthWatch(shellRef, sizes.sidebar, !isForced)

  const ownSidebar = useSidebarCollapse()
  // `useSidebarCollapse` runs even if its result is replaced here, because React needs the same
  // hooks in the same order on every render.
  const sidebar = isForced ? ALWAYS_EXPANDED_SIDEBAR : ownSidebar
  const collapsedWidth = isCompact ? 0 : RAIL_WIDTH
  const shellWidth = useSidebarOverlayStore((state) => state.shellWidth)
  // The width left for the main area and the docked side panels. With a shell of 1000 px and a
  // sidebar of 260 px, this is 740. If the sidebar is collapsed or floats over the content, only
  // the rail counts, which gives 952, or the full 1000 in the compact layout.
  const room = shellWidth - (sidebar.isCollapsed || sidebar.isOverlay ? collapsedWidth : sizes.sidebar)

  const { isAtBottom, isRightOpen, isGitOpen, openSlots } = useOpenRegions(props)
  // Without a positive shell width, `room` would be zero or negative and say nothing about the
  // space, so no panel is asked to float. A forced layout keeps its panels docked at any width.
  const needed = isForced || shellWidth <= 0 ? undefined : floatingSideSlot(room, openSlots, sizes)
  const { slot, isReady } = useSidePanelOverlay(needed, openSlots.length > 0)
  // A floating panel is fixed to the window and would otherwise start beneath the title bar. This
  // value becomes its top padding.
  const top = contentHeader ? titleBarHeight() : '0px'
  // Serves whichever panel floats, including the git panel. Without either callback, no backdrop
  // is rendered and Escape doesn't close the panel.
  const dismiss = props.onDismissRightOverlay ?? props.onRequestClosePanels
  const overlay = { isReady, top, range: overlayWidthRange(shellWidth, room, isCompact), dismiss }

  return (
    <div
      ref={shellRef}
      className="quorvane-shell relative flex size-full overflow-clip"
      data-compact-layout={isCompact || undefined}
      data-mobile-home={isPhoneHome || undefined}
      data-mobile-navigation={(isCompact && props.mobileNavigation) || undefined}
      data-mac-collapsed={hasMacTrafficLights() && sidebar.isCollapsed ? '' : undefined}
    >
      {!sidebarHeader && !contentHeader && <div aria-hidden className="quorvane-drag-region" />}
      <ShellSidebar
        state={sidebar}
        collapsedWidth={collapsedWidth}
        fillsWindow={isPhoneHome}
        header={sidebarHeader}
        handleTop={top}
      >
        {props.sidebar}
      </ShellSidebar>
      <div
        data-quorvane-shell-content=""
        className={`min-w-0 flex-1 flex-col bg-content ${isPhoneHome ? 'hidden' : 'flex'}`}
      >
        {contentHeader && <ContentHeaderBar isCompact={isCompact}>{contentHeader}</ContentHeaderBar>}
        <div className="flex min-h-0 flex-1">
          {slot && dismiss && (
            <div
              aria-hidden
              className={`fixed inset-0 z-32 bg-backdrop transition-opacity duration-200 ${isReady ? '' : 'opacity-0'}`}
              onClick={dismiss}
            />
          )}
          <div className={`flex min-w-0 flex-1 ${isAtBottom && rightPanel ? 'flex-col' : ''}`}>
            <main ref={mainRef} className="relative isolate min-h-0 min-w-0 flex-1 overflow-clip">
              {!contentHeader && hasMacTrafficLights() && (
                <div aria-hidden className="quorvane-content-drag-region" />
              )}
              {props.content}
            </main>
            {rightPanel && (
              <ShellPanelRegion
                kind={isAtBottom ? 'panel-bottom' : 'panel'}
                isOpen={isRightOpen}
                ariaLabel={props.rightPanelResizeLabel ?? t('Resize right panel')}
                mainRef={mainRef}
                overlay={slot === 'panel' ? overlay : undefined}
              >
                {rightPanel}
              </ShellPanelRegion>
            )}
          </div>
          {gitPanel && (
            <ShellPanelRegion
              kind="git-panel"
              isOpen={isGitOpen}
              ariaLabel={t('Resize git panel')}
              mainRef={mainRef}
              overlay={slot === 'git-panel' ? overlay : undefined}
            >
              {gitPanel}
            </ShellPanelRegion>
          )}
        </div>
      </div>
    </div>
  )
}

function useOpenRegions({ rightPanel, gitPanel, rightPanelOpen, rightPanelPlacement }: AppShellProps) {
  const visibility = usePanelVisibility()
  const terminalPosition = useSharedSettingsStore((state) => state.terminalPosition)
  const isAtBottom = (rightPanelPlacement ?? terminalPosition) === 'bottom'
  // `??` lets an explicit `false` keep the panel closed even if the workspace has it open. Without
  // panel content, the region counts as closed whatever the flags say.
  const isRightOpen = Boolean(rightPanel) && (rightPanelOpen ?? visibility.rightPanelOpen)
  const isGitOpen = Boolean(gitPanel) && rightPanelOpen === undefined && visibility.gitPanelOpen
  const openSlots: SideSlot[] = []
  // A bottom panel takes height, not width, so it never competes for room at the side and can't
  // float.
  if (isRightOpen && !isAtBottom) openSlots.push('panel')
  if (isGitOpen) openSlots.push('git-panel')
  return { isAtBottom, isRightOpen, isGitOpen, openSlots }
}

/** The bar above the main area. On a phone, its content decides its size. */
function ContentHeaderBar({ isCompact, children }: { isCompact: boolean; children: ReactNode }) {
  if (isCompact) return <header className="shrink-0">{children}</header>
  return (
    <header
      className="quorvane-window-drag flex shrink-0 items-center gap-2 px-2"
      style={titleBarAreaStyle()}
    >
      {children}
    </header>
  )
}
