import { useLayoutEffect, useRef, useState } from 'react'
import { FrameChain } from '../scroll/FrameChain.ts'
import { useStableCallback } from './useStableCallback.ts'

type RowSize = { height: number; width: number }
export type ListLayout = {
  positionAtIndex: (index: number) => number
  sizeAtIndex: (index: number) => number
}

/** Reports the sizes of rows to their list. */
export type RowMeasurer = {
  /** Measures a row again. Returns undefined if there is no list. */
  remeasureElement: (
    key: string,
    element: HTMLElement,
    isLive?: boolean,
    size?: RowSize,
  ) => ListLayout | undefined
  readMeasuredRowHeight: (key: string) => number | undefined
  onVirtualizerLayoutChange: () => void
}

const TOP_TOLERANCE = 0.5

export function useRowMeasurement(entryId: string, isLastEntry: boolean, measurer: RowMeasurer) {
  const rowElementRef = useRef<HTMLDivElement>(null)
  const isObserved = useRef(false)
  const [frame] = useState(() => new FrameChain())

  const report = useStableCallback((element: HTMLElement, size: RowSize, growth: number) => {
    const layout = measurer.remeasureElement(entryId, element, true, size)
    isObserved.current = layout !== undefined
    if (layout && !isLastEntry && growth > 0) realignFollowingRowTops(element, layout)
  })

  useLayoutEffect(() => {
    const element = rowElementRef.current
    if (!element) return undefined
    let last: RowSize | undefined
    const observer = new ResizeObserver(([entry]) => {
      const box = entry?.borderBoxSize[0]
      // Ignore a hidden pane. It has no size, which says nothing about its rows.
      if (!box || !element.isConnected || box.inlineSize === 0) return
      const size = { height: Math.round(box.blockSize), width: Math.round(box.inlineSize) }
      if (size.height === last?.height && size.width === last.width) return
      const growth = size.height - (last?.height ?? measurer.readMeasuredRowHeight(entryId) ?? 0)
      last = size
      report(element, size, growth)
    })
    observer.observe(element, { box: 'border-box' })
    return () => {
      observer.disconnect()
      frame.cancel()
      isObserved.current = false
    }
  }, [entryId, measurer, report, frame])

  const measure = (isLive: boolean) => {
    if (rowElementRef.current) measurer.remeasureElement(entryId, rowElementRef.current, isLive)
  }
  const remeasureRow = useStableCallback(() => {
    if (isObserved.current) measurer.onVirtualizerLayoutChange()
    else measure(false)
  })
  const scheduleLiveMeasure = useStableCallback(() => frame.coalesce(() => measure(true)))
  return { rowElementRef, remeasureRow, scheduleLiveMeasure }
}

/**
 * Moves the rows below one that has grown, in the same frame. The list would only do so in the next one, and
 * text would overlap. Returns how many rows were moved.
 */
export function realignFollowingRowTops(row: HTMLElement, layout: ListLayout): number {
  const index = Number(row.dataset.index)
  const container = row.parentElement
  let top = Number.parseFloat(container?.style.top ?? '')
  if (!container?.parentElement || !Number.isFinite(top + layout.positionAtIndex(index))) return 0

  const following = new Map<number, HTMLElement>()
  for (const sibling of container.parentElement.children) {
    const other = Number(
      sibling.querySelector<HTMLElement>(':scope > [data-chat-virtual-row]')?.dataset.index,
    )
    // Skip rows whose position the list doesn't know yet. It keeps them far above the view.
    const isInUse = sibling instanceof HTMLElement && Number.parseFloat(sibling.style.top) > top
    if (other > index && isInUse) following.set(other, sibling)
  }

  const moves: [HTMLElement, number][] = []
  const lastIndex = Math.max(index, ...following.keys())
  for (let next = index + 1; next <= lastIndex; next++) {
    const size = layout.sizeAtIndex(next - 1)
    if (!(Number.isFinite(size) && size >= 0)) return 0
    top += size
    const sibling = following.get(next)
    if (sibling && Math.abs(Number.parseFloat(sibling.style.top) - top) > TOP_TOLERANCE)
      moves.push([sibling, top])
  }
  for (const [sibling, target] of moves) sibling.style.top = `${target}px`
  return moves.length
}
