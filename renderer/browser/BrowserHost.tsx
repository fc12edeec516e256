import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { useClosedByBack } from '../frame/controls/closedByBack.ts'
import { t } from '../frame/text/t.ts'
import { selectBrowserPanelAvailable } from '../remote/browserClient/selectBoundServer.ts'
import { useRemoteServersStore } from '../remote/servers/store.ts'
import { subscribeDismissAll } from '../shell/overlays/dismissAll.ts'
import { subscribeSurfaceOpened } from '../shell/overlays/useOverlayStack.ts'
import { usePanelStore } from '../state/panels/usePanelStore.ts'
import { serveBrowserWindow } from './mainWindow.ts'
import { BrowserPanel } from './panel/BrowserPanel.tsx'
import { type BrowserPlacementMode, useBrowserPlacement } from './placement/browserPlacement.ts'
import { followDockSlot } from './placement/followDockSlot.ts'
import { useBrowserTabsStore } from './tabs/useBrowserTabsStore.ts'
import { useBrowserSync } from './useBrowserSync.ts'

const panels = usePanelStore.getState

/**
 * Positions the main window's single browser. It stays the same element everywhere, because a new one would
 * lose the focus, and show nothing until the host sends the page's next image.
 */
export function BrowserHost() {
  useBrowserSync()
  useEffect(serveBrowserWindow, [])
  const mode = useBrowserPlacement()
  const isAvailable = useRemoteServersStore(selectBrowserPanelAvailable)
  const isAutomated = useBrowserTabsStore(
    ({ automationActive, residentTabs }) => automationActive && residentTabs.length > 0,
  )
  if (!isAvailable || mode === 'hidden' || (mode === 'background' && !isAutomated)) return null
  return createPortal(<PlacedBrowser mode={mode} />, document.body)
}

const CLASSES: Record<Exclude<BrowserPlacementMode, 'hidden'>, string> = {
  // The browser must be above the panel, but below the panel's resize handle and drop markers.
  docked: 'z-10 bg-content',
  drawer: 'z-60 overflow-hidden rounded-xl border border-border bg-content shadow-overlay',
  fullscreen: 'z-80 bg-content',
  background: '-z-1 pointer-events-none opacity-0',
}

function PlacedBrowser({ mode }: { mode: Exclude<BrowserPlacementMode, 'hidden'> }) {
  const wrapper = useRef<HTMLDivElement>(null)
  const drawerWidth = usePanelStore((state) => state.browserOverlayDrawerWidth)
  const [isResizing, setResizing] = useState(false)
  const isFloating = mode === 'drawer' || mode === 'fullscreen'

  useLayoutEffect(() => (mode === 'docked' ? followDockSlot(wrapper.current!) : undefined), [mode])
  useEffect(() => (isFloating ? subscribeDismissAll(closeOverlay) : undefined), [isFloating])
  // Close the floating browser when another view opens, such as the settings. It would cover that view.
  useEffect(() => (isFloating ? subscribeSurfaceOpened(closeOverlay) : undefined), [isFloating])
  useClosedByBack(isFloating, closeOverlay)

  return (
    <>
      {mode === 'drawer' && (
        <div role="presentation" className="fixed inset-0 z-59 bg-black/40" onClick={closeOverlay} />
      )}
      <div
        ref={wrapper}
        role="presentation"
        // Escape closes the browser, unless the page, the address bar or a menu has already handled the key.
        onKeyDown={(event) => {
          if (!isFloating || event.key !== 'Escape' || event.defaultPrevented) return
          if (event.currentTarget.contains(event.target as Node)) closeOverlay()
        }}
        // Unless the browser is docked, the style replaces everything that `followDockSlot` has set, so that
        // nothing of the docked position remains.
        className={`fixed ${CLASSES[mode]}`}
        style={placeOf(mode, drawerWidth)}
      >
        {mode === 'drawer' && <DrawerEdge width={drawerWidth} onDrag={setResizing} />}
        <BrowserPanel visible />
      </div>
      {isResizing && <div className="fixed inset-0 z-100 cursor-ew-resize" />}
    </>
  )
}

function placeOf(mode: BrowserPlacementMode, drawerWidth: number): CSSProperties | undefined {
  const auto = { left: 'auto', right: 'auto', bottom: 'auto', height: 'auto', maxWidth: 'none', zIndex: '' }
  switch (mode) {
    case 'drawer':
      return {
        ...auto,
        top: '2rem',
        right: '2rem',
        bottom: '2rem',
        width: drawerWidth,
        maxWidth: 'calc(100vw - 4rem)',
      }
    case 'fullscreen':
      return { ...auto, inset: 0, width: 'auto', padding: 'var(--frame-padding, 0)' }
    case 'background':
      return { ...auto, top: 0, left: 0, width: 1280, height: 800 }
    default:
      return undefined
  }
}

/** Closes the floating browser. It moves back into its panel, if that is open. */
function closeOverlay(): void {
  panels().setBrowserOverlayMaximized(false)
  panels().setBrowserOverlayOpen(false)
  if (panels().browserPanelOpen) panels().setRightPanelTab('browser')
}

const STEP_PX = 24

function DrawerEdge({ width, onDrag }: { width: number; onDrag: (isDragging: boolean) => void }) {
  const start = (event: MouseEvent) => {
    event.preventDefault()
    const { clientX } = event
    const listening = new AbortController()
    const { signal } = listening
    onDrag(true)
    addEventListener(
      'mousemove',
      (move) => panels().setBrowserOverlayDrawerWidth(width + clientX - move.clientX),
      { signal },
    )
    addEventListener(
      'mouseup',
      () => {
        listening.abort()
        onDrag(false)
      },
      { signal },
    )
  }
  const handleKey = (event: KeyboardEvent) => {
    const change = { ArrowLeft: STEP_PX, ArrowRight: -STEP_PX }[event.key]
    if (!change) return
    event.preventDefault()
    panels().setBrowserOverlayDrawerWidth(width + change)
  }
  return (
    <div
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={t('Resize the browser')}
      aria-valuenow={width}
      aria-valuemin={420}
      aria-valuemax={1400}
      className="absolute inset-y-0 start-0 z-10 w-1.5 cursor-ew-resize outline-focus hover:bg-accent/40 focus-visible:outline-2"
      onMouseDown={start}
      onKeyDown={handleKey}
    />
  )
}
