/*
 * Decides where a thread's tool buttons go and draws them. A lone, wide pane with no side panel
 * open gets a draggable column at its edge, and otherwise the header shows a menu button. A hidden
 * marker element leads to the enclosing pane, whose measured width settles the choice. Both forms
 * receive the same list from `useThreadTools`, so a tool behaves alike in either.
 */
import { useLayoutEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'
import { memo } from '../../../frame/text/memo.ts'
import { t } from '../../../frame/text/t.ts'
import { keepFocusInPlace } from '../../../frame/util/keepFocusInPlace.ts'
import { useKeptElement } from '../../../frame/util/useKeptElement.ts'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { headerIconButtonClass } from '../../../shell/chrome/chromeClasses.ts'
import { dismissSidePanel } from '../../../shell/layout/dismissSidePanel.ts'
import { usePanelVisibility } from '../../../state/panels/panelVisibility.ts'
import { ThreadToolMenu } from './ThreadToolMenu.tsx'
import { type ThreadTool, type ThreadToolScope, useThreadTools } from './useThreadTools.ts'
import { useToolRailDrag } from './useToolRailDrag.ts'

/** The minimum width at which a pane has room for a column of buttons beside the conversation's text. */
const MIN_SIDE_RAIL_PANE_WIDTH = 1000

type Props = ThreadToolScope & { paneCount: number }

/**
 * Shows the buttons that open a thread's tools: in a column at the edge of a wide pane, or else in a menu.
 */
export function ThreadToolRail(props: Props) {
  // `sidePanelOpen` depends on the focused pane, so only this small component re-renders when that changes.
  const { sidePanelOpen } = usePanelVisibility()
  return <ThreadToolArea {...props} sidePanelOpen={sidePanelOpen} />
}

/**
 * `memo` stops a change of focus from rendering this larger part again, unless `sidePanelOpen` or
 * another prop changes with it.
 */
const ThreadToolArea = memo(function ThreadToolArea({
  paneCount,
  sidePanelOpen,
  ...scope
}: Props & { sidePanelOpen: boolean }) {
  const tools = useThreadTools(scope, sidePanelOpen)
  const isCompact = useCompactLayout()
  const isTerminalRight = useSharedSettingsStore((settings) => settings.terminalPosition === 'right')
  const [marker, keepMarker] = useKeptElement()
  // Without a marker, with several panes or with an open side panel, there is no pane to measure
  // and the menu is used.
  const pane =
    paneCount === 1 && !sidePanelOpen ? marker?.closest<HTMLElement>('[data-quorvane-thread-pane]') : null
  // `useMeasure` keeps its last value when the pane becomes null. That is why the choice below
  // tests `pane` as well as `isWide`.
  const isWide = useMeasure(pane, isWideEnough)
  // A terminal at the bottom can be active without being in the side panel. It must not count
  // here, or the button would offer to close a panel that shows something else.
  const hasSidePanelTool = tools.some(({ id, active }) => active && (id !== 'terminal' || isTerminalRight))
  return (
    <>
      <span ref={keepMarker} hidden />
      {pane && isWide ? (
        createPortal(<SideRail pane={pane} threadId={scope.threadId} tools={tools} />, pane)
      ) : (
        <div data-quorvane-thread-tool-rail data-opens-beside data-placement="header" className="flex">
          <ThreadToolMenu
            threadId={scope.threadId}
            tools={tools}
            hidesPanel={!isCompact && sidePanelOpen && hasSidePanelTool}
            onHidePanel={dismissSidePanel}
          />
        </div>
      )}
    </>
  )
})

/**
 * The column is positioned inside the pane through a portal, and its vertical offset comes from
 * the drag hook. Until both heights are measured, the hook has no lower limit to apply. With a
 * pane of 600 pixels and a rail of 200, the offset then stays between 8 and 392.
 */
function SideRail({ pane, threadId, tools }: { pane: HTMLElement; threadId: string; tools: ThreadTool[] }) {
  const [rail, keepRail] = useKeptElement()
  const { offset, isDragging, handlers } = useToolRailDrag(
    useMeasure(pane, heightOf),
    useMeasure(rail, heightOf),
  )
  return (
    <div
      ref={keepRail}
      role="group"
      aria-label={t('Thread tools')}
      data-quorvane-thread-tool-rail
      data-placement="side"
      className={`absolute top-0 right-1.5 z-10 flex touch-none flex-col gap-1 rounded-md p-0.5 select-none ${isDragging ? 'cursor-grabbing bg-content-fill' : ''}`}
      style={{ transform: `translateY(${offset}px)` }}
      {...handlers}
    >
      {tools.map((tool) => (
        <ThreadToolButton
          key={tool.id}
          tool={tool}
          id={tool.id === 'devices' ? `thread-tool-devices-${threadId}` : undefined}
        />
      ))}
    </div>
  )
}

/**
 * The button shows only an icon, so the label serves both as its tooltip and as its accessible
 * name. After a drag, the rail stops the click in the capture phase, before `onClick` here can
 * run.
 */
function ThreadToolButton({
  tool: { label, active, activate, icon: Icon },
  id,
}: {
  tool: ThreadTool
  id: string | undefined
}) {
  return (
    <Tooltip content={label} placement="left">
      <button
        id={id}
        type="button"
        aria-label={label}
        aria-pressed={active}
        className={`${headerIconButtonClass(active)} size-control! [&_svg]:size-4!`}
        onMouseDown={keepFocusInPlace}
        onClick={activate}
      >
        <Icon />
      </button>
    </Tooltip>
  )
}

/**
 * These two functions live outside the components so that their identity never changes. A function
 * created during a render would make `useMeasure` set up a new observer after each render. A pane
 * of exactly 1000 pixels counts as wide, one of 999 doesn't.
 */
const isWideEnough = (pane: HTMLElement) => pane.offsetWidth >= MIN_SIDE_RAIL_PANE_WIDTH
const heightOf = (element: HTMLElement) => element.offsetHeight

/** Re-renders only when the result of `measure` has changed. */
function useMeasure<Value>(
  element: HTMLElement | null | undefined,
  measure: (element: HTMLElement) => Value,
) {
  // Undefined until the first measurement. `measure` should return a plain value such as a number
  // or boolean, because a new object would count as a change on each resize.
  const [value, setValue] = useState<Value>()
  // A layout effect measures before the browser paints, so the first frame that the user sees can
  // already have the right form.
  useLayoutEffect(() => {
    if (!element) return
    const read = () => setValue(measure(element))
    const observer = new ResizeObserver(read)
    observer.observe(element)
    read()
    return () => observer.disconnect()
  }, [element, measure])
  return value
}
