import { type ReactNode, useEffect, useMemo, useRef } from 'react'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { bringIntoScrollArea } from '../../frame/util/bringIntoScrollArea.ts'
import { useScrollFade } from '../../shell/chrome/useScrollFade.ts'
import { useSortEpoch } from '../../shell/drag/useSortEpoch.ts'
import { useFocusedPaneId } from '../../state/selectors/panes.ts'
import type { SidebarListEntry } from '../model/listEntries.ts'
import { useListEntries } from '../model/useListEntries.ts'
import { SidebarListRow } from '../rows/SidebarListRow.tsx'

export function useListSections(listId: string, threads: readonly Thread[]) {
  const entries = useListEntries(listId, threads)
  return useMemo(() => {
    const at = entries.findIndex(({ kind }) => kind === 'section-label')
    return at < 0
      ? { live: entries, done: [] }
      : { live: entries.slice(0, at), label: entries[at], done: entries.slice(at + 1) }
  }, [entries])
}

export function ListRows({ rows, listId }: { rows: readonly SidebarListEntry[]; listId: string }) {
  // The drag library moves the rows' elements without React. If the order is the same after a drag, React
  // wouldn't move them back, so mount the list again after each drag.
  return (
    <div key={useSortEpoch()} className="flex flex-col gap-px">
      {rows.map((row) => (
        <SidebarListRow key={row.key} entry={row} listId={listId} />
      ))}
    </div>
  )
}

export function ListScroller({
  className = 'flex-1',
  children,
}: {
  className?: string
  children: ReactNode
}) {
  const contentRef = useRef<HTMLDivElement>(null)
  const { setScrollContainer, scrollFadeStyle } = useScrollFade({ contentRef, maxFadePx: 10 })
  const threadId = useFocusedPaneId()
  // If a thread was opened from elsewhere, scroll to it, because it may be outside the visible part of the
  // list.
  useEffect(() => {
    const row =
      threadId && contentRef.current?.querySelector(`[data-sidebar-thread="${CSS.escape(threadId)}"]`)
    if (row) bringIntoScrollArea(row)
  }, [threadId])
  return (
    <div
      ref={setScrollContainer}
      style={scrollFadeStyle}
      className={`min-h-0 overflow-x-hidden overflow-y-auto px-2 ${className}`}
    >
      <div ref={contentRef}>{children}</div>
    </div>
  )
}
