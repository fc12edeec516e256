import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import { flushSync } from 'react-dom'
import type { TimelineEntry } from '../../state/conversation/projection/timelineEntries.ts'
import { suspendCompaction } from '../../threads/history/memory/compactionStates.ts'
import { olderHistoryCursor } from '../../threads/history/paging.ts'
import { copyWholeConversation, isWholeSelected } from './copyWholeConversation.ts'

/** The ids of the first and the last selected row. */
type SelectedRange = { first: string; last: string }

/**
 * Returns the ids of the rows that the user has selected, or where a selection may begin. The list must keep
 * these rows in the DOM: browsers only copy what is rendered, and drop a selection if the row where it begins
 * is removed.
 */
export function useSelectedRows(
  threadId: string,
  entries: readonly TimelineEntry[],
  scroller: HTMLElement | null,
  /** Whether the list shows only a part of its thread. */
  isPart = false,
): string[] | undefined {
  const [range, setRange] = useState<SelectedRange>()
  const hasMoreThan = useEffectEvent(
    (drawnCount: number) =>
      !isPart && (entries.length > drawnCount || typeof olderHistoryCursor(threadId) === 'number'),
  )
  useEffect(() => {
    if (!scroller) return undefined
    const keeper = createSelectionKeeper()
    let known: SelectedRange | undefined
    function update() {
      const rows = selectedRows(scroller!)
      keeper.hold(rows[0]?.parentElement?.parentElement)
      const [first, last] = [rows[0]?.dataset.itemId, rows.at(-1)?.dataset.itemId]
      if (first === known?.first && last === known?.last) return
      known = first && last ? { first, last } : undefined
      setRange(known)
    }
    /** Renders all selected rows immediately, because the browser only copies what is in the DOM. */
    function drawForCopy(event: ClipboardEvent) {
      if (isWholeSelected(scroller!) && hasMoreThan(selectedRows(scroller!).length)) {
        event.preventDefault()
        return copyWholeConversation(threadId)
      }
      update()
      if (!known || known.first === known.last) return
      flushSync(() => setRange({ ...known! }))
      keeper.restore()
    }
    document.addEventListener('copy', drawForCopy, true)
    document.addEventListener('selectionchange', update)
    // Update while scrolling, too: a selection that ends outside the list covers each row that scrolls into
    // view.
    scroller.addEventListener('scroll', update, { passive: true })
    return () => {
      keeper.hold(undefined)
      document.removeEventListener('copy', drawForCopy, true)
      document.removeEventListener('selectionchange', update)
      scroller.removeEventListener('scroll', update)
    }
  }, [scroller, threadId])

  const spansRows = range !== undefined && range.first !== range.last
  useEffect(() => (spansRows ? suspendCompaction(threadId) : undefined), [spansRows, threadId])

  return useMemo(() => {
    if (!range) return undefined
    const start = entries.findIndex(({ id }) => id === range.first)
    const end = entries.findIndex(({ id }) => id === range.last)
    return start < 0 ? undefined : entries.slice(start, end + 1).map(({ id }) => id)
  }, [range, entries])
}

function selectedRows(scroller: HTMLElement): HTMLElement[] {
  const selection = getSelection()
  if (!selection?.anchorNode || !selection.containsNode(scroller, true)) return []
  return [...scroller.querySelectorAll<HTMLElement>('[data-chat-virtual-row]')]
    .filter((row) => selection.containsNode(row, true))
    .sort((one, other) => Number(one.dataset.index) - Number(other.dataset.index))
}

/**
 * Restores the user's selection after the list has moved rows in the DOM, which it does to keep them in
 * order. Otherwise, a selection that ends in a moved row would end at that row's old place.
 */
function createSelectionKeeper() {
  let list: Element | undefined | null
  let ends: [Node, number, Node, number] | undefined
  function restore() {
    const selection = getSelection()
    const isCutOff = selection && [selection.anchorNode, selection.focusNode].includes(list as Node)
    if (isCutOff && ends?.[0].isConnected && ends[2].isConnected) selection.setBaseAndExtent(...ends)
  }
  const moves = new MutationObserver(restore)
  return {
    restore,
    /**
     * Stores the current selection, so that it can be restored. `next` is the element that contains the
     * selected rows.
     */
    hold(next: Element | undefined | null) {
      if (next !== list) moves.disconnect()
      if (next && next !== list) moves.observe(next, { childList: true })
      list = next
      const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection() ?? {}
      ends =
        next && anchorNode && focusNode ? [anchorNode, anchorOffset!, focusNode, focusOffset!] : undefined
    },
  }
}
