/*
 * Lays out a thread's docks in one scrolling column and lets the user reorder them by dragging.
 * useThreadDocks supplies the content by kind, and the shared settings supply the order; a kind
 * without content is skipped but stays in the order. The panel store can name a dock to focus,
 * which is then scrolled into view. A finished drag writes the new order to the settings, and the
 * column renders again from there.
 */
import { isSortable, useSortable } from '@dnd-kit/react/sortable'
import { GripVertical } from 'lucide-react'
import { type ReactNode, useEffect, useRef } from 'react'
import { normalizeThreadDocksOrder, type ThreadDockId } from '../../contracts/settings/threadDocksOrder.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { reorderVisibleSubset } from '../../contracts/settings/reorderVisibleSubset.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { PanelActivity } from '../../shell/chrome/PanelActivity.tsx'
import { DragProvider } from '../../shell/drag/DragProvider.tsx'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { ThreadDockSortableProvider } from '../../thread-pane/docks/kit/dockContexts.tsx'
import { DOCK_TITLES } from './dockTitles.ts'
import { useThreadDocks } from './useThreadDocks.tsx'

/**
 * Used as type, accepted type and group alike, so docks can only be sorted among themselves.
 */
const GROUP = 'thread-dock-order'

type Props = { thread: Thread; visible: boolean }

/**
 * Shows the sections (docks) of a thread's overview that have content, such as its plan and pictures, in the
 * user's order.
 */
export function ThreadDocksOverview(props: Props) {
  return (
    <PanelActivity visible={props.visible}>
      <DockColumn {...props} />
    </PanelActivity>
  )
}

function DockColumn({ thread, visible }: Props) {
  const docks = useThreadDocks(thread, visible)
  const order = normalizeThreadDocksOrder(useSharedSettingsStore((settings) => settings.threadDocksOrder))
  // Positions in this list differ from those in order. If order is plan, images, info and there
  // are no images, info has index 1 here but 2 there.
  const shown = order.filter((kind) => docks[kind])

  const column = useRef<HTMLDivElement>(null)
  // Reads as null while the docks tab isn't the selected one. Coming back to the tab therefore
  // counts as a change and scrolls to the dock again.
  const focus = usePanelStore((state) =>
    state.threadDocksPanelOpen && state.rightPanelTab === 'docks' ? state.threadDocksFocus : null,
  )
  // The requested dock may have no content yet. This stays undefined until the dock is rendered,
  // and only then does the effect run.
  const presentFocus = shown.find((kind) => kind === focus)
  // Depends on the dock alone, so that new content in the column doesn't undo the user's own
  // scrolling.
  useEffect(() => {
    if (presentFocus)
      column.current?.querySelector(`[data-dock-kind="${presentFocus}"]`)?.scrollIntoView({ block: 'start' })
  }, [presentFocus])

  return (
    <DragProvider
      onDragEnd={({ canceled, operation: { source } }) => {
        // A cancelled drag, or one that ends where it began, must not write to the settings.
        if (canceled || !isSortable(source) || source.index === source.initialIndex) return
        // Both indexes count only the docks shown, so the full order has to be passed along with
        // them. Saving just the shown docks would lose the place of the others.
        useSharedSettingsStore
          .getState()
          .setThreadDocksOrder([...reorderVisibleSubset(order, shown, source.initialIndex, source.index)])
      }}
    >
      <div
        ref={column}
        role="group"
        aria-label={t('Thread docks')}
        className="flex h-full flex-col gap-2 overflow-y-auto p-2"
      >
        {shown.map((kind, index) => (
          <SortableThreadDock key={kind} kind={kind} index={index}>
            {docks[kind]}
          </SortableThreadDock>
        ))}
      </div>
    </DragProvider>
  )
}

function SortableThreadDock({
  kind,
  index,
  children,
}: {
  kind: ThreadDockId
  index: number
  children: ReactNode
}) {
  // Only the element with handleRef starts a drag, which leaves the content of the dock free for
  // clicks and text selection.
  const { ref, handleRef } = useSortable({
    id: `thread-dock:${kind}`,
    index,
    type: GROUP,
    accept: GROUP,
    group: GROUP,
    data: { kind },
  })
  // DockColumn finds the dock to scroll to by data-dock-kind, so the attribute must stay on this
  // element.
  return (
    <div ref={ref} data-dock-kind={kind} className="group/dock relative shrink-0 scroll-mt-2">
      <button
        ref={handleRef}
        type="button"
        aria-label={t('Reorder {dock}', { dock: t(DOCK_TITLES[kind]) })}
        aria-keyshortcuts="Space"
        className="absolute top-0 left-0 z-10 grid h-row w-5 cursor-grab place-items-center rounded-md text-muted opacity-40 ring-focus outline-none ring-inset group-hover/dock:opacity-100 focus-visible:opacity-100 focus-visible:ring-2"
      >
        <GripVertical aria-hidden className="size-3" />
      </button>
      <ThreadDockSortableProvider>{children}</ThreadDockSortableProvider>
    </div>
  )
}
