import { useEffect, useState } from 'react'
import type { TimelineEntry } from '../../../state/conversation/projection/timelineEntries.ts'
import { FrameChain } from '../../../timeline/scroll/FrameChain.ts'

/**
 * A row must reach this far into the view to count as visible, because a little of the previous row stays in
 * view above a message that was just sent.
 */
const INSET = 20

export type VisibleRange = { first: number; last: number }

/** The range of visible entries. Stored by id, because older history may be inserted above them. */
export function useVisibleEntryRange(
  scroller: HTMLElement | null,
  entries: readonly TimelineEntry[],
): VisibleRange | null {
  const [firstId, setFirstId] = useState<string>()
  const [lastId, setLastId] = useState<string>()
  useEffect(() => {
    if (!scroller) return undefined
    return watchRows(scroller, () => {
      const view = scroller.getBoundingClientRect()
      const shown = drawnRows(scroller).filter((row) => {
        const { top, bottom } = row.getBoundingClientRect()
        return bottom > view.top + INSET && top < view.bottom - INSET
      })
      if (shown.length === 0) return
      setFirstId(shown[0]!.dataset.itemId)
      setLastId(shown.at(-1)!.dataset.itemId)
    })
  }, [scroller])
  const [first = -1, last = -1] = [firstId, lastId].map((id) =>
    entries.findLastIndex((entry) => entry.id === id),
  )
  return first < 0 || last < 0 ? null : { first, last }
}

/** The rendered rows in the order of their entries, which isn't that of the DOM. */
export function drawnRows(scroller: HTMLElement): HTMLElement[] {
  const rows = [...scroller.querySelectorAll<HTMLElement>('[data-chat-virtual-row]')]
  return rows.sort((a, b) => Number(a.dataset.index) - Number(b.dataset.index))
}

/**
 * Calls `onChange` in the next frame, and then once per frame while rows move, appear or disappear. Returns a
 * function that stops this.
 */
export function watchRows(scroller: HTMLElement, onChange: () => void): () => void {
  const frame = new FrameChain()
  const schedule = () => frame.coalesce(onChange)
  const sizes = new ResizeObserver(schedule)
  const places = new MutationObserver(schedule)
  sizes.observe(scroller)
  // The list positions its rows with inline styles, so watch these, too.
  places.observe(scroller, { subtree: true, attributeFilter: ['style', 'data-index'] })
  scroller.addEventListener('scroll', schedule, { passive: true })
  return () => {
    sizes.disconnect()
    places.disconnect()
    scroller.removeEventListener('scroll', schedule)
    frame.cancel()
  }
}
