import { useEffect, useState } from 'react'
import type { TimelineEntry } from '../../../state/conversation/projection/timelineEntries.ts'
import { FrameChain } from '../../../timeline/scroll/FrameChain.ts'

/** A little more than an anchored prompt leaves to be seen of the row above it. */
const INSET = 20

export type VisibleRange = { first: number; last: number }

/** The entries in view. They are remembered by id, since older history may come in above them. */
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

/** In the order of their entries, which is not that of the page. */
export function drawnRows(scroller: HTMLElement): HTMLElement[] {
  const rows = [...scroller.querySelectorAll<HTMLElement>('[data-chat-virtual-row]')]
  return rows.sort((a, b) => Number(a.dataset.index) - Number(b.dataset.index))
}

/** Calls back in the next frame, and once a frame while rows move, come or go. Returns the end of that. */
export function watchRows(scroller: HTMLElement, onChange: () => void): () => void {
  const frame = new FrameChain()
  const schedule = () => frame.coalesce(onChange)
  const sizes = new ResizeObserver(schedule)
  const places = new MutationObserver(schedule)
  sizes.observe(scroller)
  // The list places its rows by their styles.
  places.observe(scroller, { subtree: true, attributeFilter: ['style', 'data-index'] })
  scroller.addEventListener('scroll', schedule, { passive: true })
  return () => {
    sizes.disconnect()
    places.disconnect()
    scroller.removeEventListener('scroll', schedule)
    frame.cancel()
  }
}
