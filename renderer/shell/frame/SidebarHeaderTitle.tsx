/*
 * Shows the page title and its controls in a row, as long as the sidebar is expanded or sliding
 * out. The title is measured against the space that the controls leave. If it is too wide, an icon
 * button replaces it when it is clickable, and text for screen readers when it isn't.
 */
import { House } from 'lucide-react'
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { hasMacTrafficLights, TRAFFIC_LIGHT_SPACER_CLASS } from '../chrome/titleBar.ts'
import { useSidebarCollapse } from './useSidebarCollapse.ts'

export interface PageTitle {
  /**
   * Needed even with `titleNode`, because it labels the buttons and is what screen readers get
   * when the title is hidden.
   */
  title: string
  /** Shown instead of the title. */
  titleNode?: ReactNode
  onTitleClick?: (() => void) | undefined
}

/** The row above the sidebar. If the title and the controls don't both fit, the title is hidden. */
export function SidebarHeaderTitle({ children, ...title }: PageTitle & { children?: ReactNode }) {
  const { isCollapsed, closingOverlay } = useSidebarCollapse()
  // While an overlay slides out, its content stays, so that the row doesn't empty before it is
  // gone.
  const isVisible = !isCollapsed || closingOverlay
  return (
    <div className="flex h-full items-center gap-1 px-2">
      {hasMacTrafficLights() && <div className={TRAFFIC_LIGHT_SPACER_CLASS} />}
      {isVisible && <FittedTitle {...title} />}
      {isVisible && children}
    </div>
  )
}

function FittedTitle({ title, titleNode, onTitleClick }: PageTitle) {
  const roomRef = useRef<HTMLDivElement>(null)
  const wordmarkRef = useRef<HTMLDivElement>(null)
  const [fits, setFits] = useState(true)
  // Runs once, which is enough because both elements exist as long as this component does.
  useLayoutEffect(() => {
    const room = roomRef.current!
    const wordmark = wordmarkRef.current!
    // An exact fit counts: a title of 120 pixels is shown in 120 pixels of room, and hidden in
    // 119.
    const observer = new ResizeObserver(() => setFits(wordmark.offsetWidth <= room.clientWidth))
    observer.observe(room)
    observer.observe(wordmark)
    return () => observer.disconnect()
  }, [])

  const shown = titleNode ?? <span className="text-sm font-semibold">{title}</span>
  return (
    <div ref={roomRef} className="relative flex min-w-0 flex-1 items-center">
      {/* While the title is hidden, it keeps its width, so that we can measure when it fits again. */}
      <div ref={wordmarkRef} className={`w-max shrink-0 ${fits ? '' : 'invisible absolute'}`}>
        {onTitleClick ? (
          <button
            type="button"
            aria-label={title}
            className="quorvane-sidebar-wordmark quorvane-overlay-header__controls flex h-6 items-center rounded-md px-2 outline-focus hover:bg-row-hover focus-visible:outline-2"
            onClick={onTitleClick}
          >
            {shown}
          </button>
        ) : (
          <p className="px-2 text-muted">{shown}</p>
        )}
      </div>
      {!fits && !onTitleClick && <span className="sr-only">{title}</span>}
      {!fits && onTitleClick && (
        <IconButton size="sm" label={title} tooltipDelay={150} onPress={onTitleClick}>
          <House />
        </IconButton>
      )}
    </div>
  )
}
