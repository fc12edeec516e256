/*
 * Lays out the bottom row, which shows at most two of three parts: a left tab, the terminal and a
 * right tab. The docked tabs come from the panel store, `planBottomDock` turns them into widths
 * and dividers, and two split hooks handle the widths that the user sets. If the terminal and both
 * tabs are open at once, an effect closes the left tab in the store, which leads to a new plan.
 */
import { createDeferredComponent } from '../deferred/createDeferredComponent.tsx'
import { type ReactNode, type Ref, Suspense, useEffect, useRef, useState } from 'react'
import { useFollowFocusedThread } from '../../files/auxiliary/useFollowFocusedThread.ts'
import { useBottomPanelDockSlots } from '../../state/panels/bottomDocks.ts'
import type { BottomDockSlot, BottomPanelDocks, RightPanelTab } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { PanelSectionHeader } from '../chrome/PanelSectionHeader.tsx'
import { PANEL_TAB_ICONS, usePanelTabLabels } from '../chrome/panelTabs.ts'
import { SplitDivider } from '../chrome/SplitDivider.tsx'
import { useSplitPercent } from '../chrome/useSplitPercent.ts'
import { PanelDockDropZone } from '../drag/PanelDockDropZone.tsx'
import { planBottomDock } from './planBottomDock.ts'

const BottomDockPanelContent = createDeferredComponent(
  async () => (await import('./BottomDockPanelContent.tsx')).BottomDockPanelContent,
)

/**
 * The minimum width of each part of the bottom row. If a part were narrower, its tabs and buttons would
 * overlap its neighbour.
 */
const LEAST_PX = 240
/**
 * Repeats the number of LEAST_PX, as SIZED does, so change them together. The 50% lets two parts
 * fit in a narrow row: at 400px each needs 200px, and at 1000px each needs 240px, which limits a
 * sized part to 760px.
 */
const LEAST = 'min-w-[min(50%,240px)]'
/**
 * CSS classes for a part of the bottom row whose width the user can set. In a narrow window, that width may
 * leave too little space for the part beside it, so it is limited.
 */
const SIZED = `${LEAST} max-w-[calc(100%-min(50%,240px))] shrink-0`
/**
 * Classes of a part that fills the rest of the row. They override the flex basis that `useSplitPercent` has
 * set on the element.
 */
const FLEXIBLE = `${LEAST} grow basis-0!`

/** The row below the panes: the terminal (`children`), with a docked tab on either side. */
export function BottomDockLayout({
  terminalVisible,
  children,
}: {
  terminalVisible: boolean
  children: ReactNode
}) {
  const docks = useBottomPanelDockSlots()
  const plan = planBottomDock(docks, terminalVisible, useSlotFilledLast(docks))
  const containerRef = useRef<HTMLDivElement>(null)
  const leftRef = useRef<HTMLElement>(null)
  const rightRef = useRef<HTMLElement>(null)
  const row = { orientation: 'row', containerRef, minPx: LEAST_PX } as const
  // Both hooks run on every render, whatever the plan shows, because hooks can't be conditional.
  // The right part is inverted because its divider is on its left edge. Without a terminal, the
  // first divider may drive the right split, when `leftDivider` is 'right'.
  const splits = {
    left: useSplitPercent({ ...row, storageKey: 'quorvane-bottom-slot-left-percent', paneRef: leftRef }),
    right: useSplitPercent({
      ...row,
      storageKey: 'quorvane-bottom-slot-right-percent',
      paneRef: rightRef,
      invert: true,
    }),
  }

  // The plan already hides the left tab, and this makes the store agree. Emptying the left slot
  // ends the overfull state, so the effect doesn't repeat.
  useEffect(() => {
    if (plan.isOverfull && docks.left && docks.right) undockLeftTab(docks.left, docks.right)
  }, [plan.isOverfull, docks])

  // The terminal is hidden by a class instead of being removed, so that its components stay
  // mounted while just docked tabs are visible.
  return (
    <PanelDockDropZone zone="bottom-panel">
      <div ref={containerRef} className="flex size-full">
        {plan.left && <DockSlot ref={leftRef} side="left" tab={docks.left} isSized={plan.left === 'sized'} />}
        {plan.leftDivider && <SplitDivider orientation="vertical" split={splits[plan.leftDivider]} />}
        <div className={terminalVisible ? `overflow-hidden ${FLEXIBLE}` : 'hidden'}>{children}</div>
        {plan.hasRightDivider && <SplitDivider orientation="vertical" split={splits.right} />}
        {plan.right && (
          <DockSlot ref={rightRef} side="right" tab={docks.right} isSized={plan.right === 'sized'} />
        )}
      </div>
    </PanelDockDropZone>
  )
}

type SlotProps = { ref: Ref<HTMLElement>; side: BottomDockSlot; tab: RightPanelTab | null; isSized: boolean }

function DockSlot({ ref, side, tab, isSized }: SlotProps) {
  const labels = usePanelTabLabels()
  const gitContext = usePanelStore((state) => state.gitReviewContext)
  const filesRoot = usePanelStore((state) => state.filesPanelContext)
  useFollowFocusedThread(tab, { gitContext, filesRoot })
  return (
    <section
      ref={ref}
      aria-label={tab ? labels[tab] : undefined}
      className={`flex flex-col overflow-hidden ${isSized ? SIZED : FLEXIBLE}`}
    >
      {tab && (
        <>
          <PanelSectionHeader
            tab={tab}
            icon={PANEL_TAB_ICONS[tab]}
            label={labels[tab]}
            onClose={() => usePanelStore.getState().setBottomPanelDock(side, null)}
          />
          <div className="min-h-0 flex-1">
            <Suspense>
              <BottomDockPanelContent tab={tab} />
            </Suspense>
          </div>
        </>
      )}
    </section>
  )
}

/**
 * Remembers which slot last went from empty to filled. Swapping the tab of a filled slot or
 * emptying a slot keeps the earlier answer. Null means that no slot was filled since mounting, and
 * the plan then stretches the right tab.
 */
function useSlotFilledLast({ left, right }: BottomPanelDocks): BottomDockSlot | null {
  const [seen, setSeen] = useState({ left, right, filledLast: null as BottomDockSlot | null })
  // State is set during rendering, so React renders again with the new value before it shows
  // anything. The comparison is needed to stop that loop. If both slots fill at once, the left one
  // counts.
  if (seen.left !== left || seen.right !== right) {
    const filledLast = left && !seen.left ? 'left' : right && !seen.right ? 'right' : seen.filledLast
    setSeen({ left, right, filledLast })
  }
  return seen.filledLast
}

/**
 * Closes the left tab completely: besides emptying its slot, it resets the store fields that
 * belong to that kind of tab. If the tab was also the selected one, the selection moves to the tab
 * that remains.
 */
function undockLeftTab(tab: RightPanelTab, remaining: RightPanelTab): void {
  const panels = usePanelStore.getState()
  panels.setBottomPanelDock('left', null)
  if (panels.rightPanelTab === tab) panels.setRightPanelTab(remaining)
  if (tab === 'git') {
    panels.setGitOverlayOpen(false)
    panels.setGitReviewContext(null)
  } else if (tab === 'files') panels.setFilesPanelContext(null)
  else if (tab === 'browser') panels.setBrowserPanelOpen(false)
  else if (tab === 'usage') panels.setUsagePanelOpen(false)
  else if (tab === 'notes') panels.setNotesPanelOpen(false)
}
