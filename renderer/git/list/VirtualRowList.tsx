import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual'
import { type ReactNode, useCallback, useLayoutEffect, useRef, useState } from 'react'

const ROWS_BEYOND_SIGHT = 6
/** The number of rows to render until the size of the scroll container is known. */
const FIRST_ROWS = 17

type Props<Row> = {
  rows: readonly Row[]
  keyOf: (row: Row) => string
  /** The element that scrolls. It also contains the other sections, all of them inside its first child. */
  scroller: HTMLElement | null
  rowHeight: number
  /** Rows that stay mounted out of sight, so that they keep their diff. */
  keptKeys: ReadonlySet<string>
  children: (row: Row) => ReactNode
}

export function VirtualRowList<Row>({ rows, keyOf, scroller, rowHeight, keptKeys, children }: Props<Row>) {
  const list = useRef<HTMLDivElement>(null)
  const [scrollMargin, setScrollMargin] = useState(0)

  useLayoutEffect(() => {
    if (!scroller) return undefined
    const measure = () => {
      const top = list.current?.getBoundingClientRect().top ?? 0
      setScrollMargin(Math.round(top - scroller.getBoundingClientRect().top + scroller.scrollTop))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(scroller)
    if (scroller.firstElementChild) observer.observe(scroller.firstElementChild)
    return () => observer.disconnect()
  }, [scroller])

  const virtual = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller,
    estimateSize: () => rowHeight,
    getItemKey: useCallback((index: number) => keyOf(rows[index]!), [rows, keyOf]),
    rangeExtractor: useCallback(
      (range: Range) => {
        const kept =
          keptKeys.size > 0 ? rows.flatMap((row, index) => (keptKeys.has(keyOf(row)) ? index : [])) : []
        return [...new Set([...defaultRangeExtractor(range), ...kept])].sort((a, b) => a - b)
      },
      [rows, keyOf, keptKeys],
    ),
    // Begin at the current scroll position. Otherwise, a section that appears later would scroll the others
    // back to the top.
    initialOffset: () => scroller?.scrollTop ?? 0,
    initialRect: { width: 0, height: (FIRST_ROWS - ROWS_BEYOND_SIGHT) * rowHeight },
    overscan: ROWS_BEYOND_SIGHT,
    scrollMargin,
    useFlushSync: false,
    directDomUpdates: true,
    // The sticky header of an open diff needs the row's real position, not a transform.
    directDomUpdatesMode: 'position',
  })

  return (
    <div ref={list}>
      <div ref={virtual.containerRef} className="relative">
        {virtual.getVirtualItems().map(({ key, index }) => (
          <div key={key} ref={virtual.measureElement} data-index={index} className="absolute inset-x-0">
            {children(rows[index]!)}
          </div>
        ))}
      </div>
    </div>
  )
}
