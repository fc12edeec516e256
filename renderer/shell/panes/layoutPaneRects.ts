import type { PaneAxis, PaneLayout } from '../../state/view/paneLayout.ts'
import { splitSizesKey } from '../../state/view/splitSizes.ts'
import { insertZoneId } from '../drag/dragData.ts'

/**
 * Percent of the container plus pixels. The browser itself can apply that when the container is resized,
 * without running scripts or rendering panes.
 */
export type Length = { percent: number; px: number }
export type PaneRect = Record<'left' | 'top' | 'width' | 'height', Length>

export type PaneDividerRecord = {
  zoneId: string
  /** The path in the layout tree to the split that contains the divider. */
  path: number[]
  axis: PaneAxis
  storageKey: string
  sizes: readonly number[]
  /** The length of the split without its dividers, which is divided among its parts. */
  space: Length
  /** The index of the child after the divider. */
  index: number
  rect: PaneRect
}

const DIVIDER: Length = { percent: 0, px: 8 }
const MIN_SHARE = 15
/** The minimum width of a pane, which is enough for the buttons of a new thread's composer. */
const LEAST_PANE_PX = 304
const ZERO: Length = { percent: 0, px: 0 }
const WHOLE: Length = { percent: 100, px: 0 }
export const WHOLE_RECT: PaneRect = { left: ZERO, top: ZERO, width: WHOLE, height: WHOLE }

/**
 * Returns where panes and dividers are. If the container's `width` is given, columns keep their minimum width
 * as long as there is room.
 */
export function layoutPaneRects(
  layout: PaneLayout,
  sizesOf: (storageKey: string, childCount: number) => readonly number[],
  width?: number,
): { panes: Map<string, PaneRect>; dividers: PaneDividerRecord[] } {
  const panes = new Map<string, PaneRect>()
  const dividers: PaneDividerRecord[] = []

  function place(node: PaneLayout, rect: PaneRect, path: number[]): void {
    if (node.kind === 'leaf') return void panes.set(node.paneId, rect)
    const { axis, children } = node
    const [start, extent] = axis === 'vertical' ? (['left', 'width'] as const) : (['top', 'height'] as const)
    const storageKey = splitSizesKey(node)
    const space = add(rect[extent], scale(DIVIDER, 1 - children.length))
    const wanted = sizesOf(storageKey, children.length)
    const sizes =
      axis === 'vertical' && width
        ? withLeastWidths(wanted, children.map(leastWidth), toPixels(space, width))
        : wanted
    let offset = rect[start]
    const take = (length: Length): PaneRect => {
      const taken = { ...rect, [start]: offset, [extent]: length }
      offset = add(offset, length)
      return taken
    }
    for (const [index, child] of children.entries()) {
      if (index > 0) {
        const zoneId = insertZoneId(axis, path, index)
        dividers.push({ zoneId, path, axis, storageKey, sizes, space, index, rect: take(DIVIDER) })
      }
      place(child, take(scale(space, sizes[index]! / 100)), [...path, index])
    }
  }

  place(layout, WHOLE_RECT, [])
  return { panes, dividers }
}

/** Widens columns that are too narrow to their minimum width, at the cost of the others. */
function withLeastWidths(
  sizes: readonly number[],
  least: readonly number[],
  space: number,
): readonly number[] {
  const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)
  if (sum(least) >= space) return least.map((width) => (width * 100) / sum(least))
  const needed = least.map((width) => (width * 100) / space)
  const isFixed = sizes.map(() => false)
  const fitted = () => {
    const room = 100 - sum(needed.filter((_size, index) => isFixed[index]))
    const free = sum(sizes.filter((_size, index) => !isFixed[index]))
    return sizes.map((size, index) => (isFixed[index] ? needed[index]! : (size * room) / free))
  }
  // Repeat this, because widening one column may make others too narrow.
  for (;;) {
    const now = fitted()
    const narrow = now.findIndex((size, index) => !isFixed[index] && size < needed[index]! - 1e-9)
    if (narrow < 0) return now
    isFixed[narrow] = true
  }
}

/**
 * Returns the minimum width of a layout. In a narrower container, the panes keep this width and scroll,
 * because a conversation of 100 px can't be read.
 */
export function leastWidth(layout: PaneLayout): number {
  if (layout.kind === 'leaf') return LEAST_PANE_PX
  const widths = layout.children.map(leastWidth)
  if (layout.axis === 'horizontal') return Math.max(...widths)
  return widths.reduce((sum, width) => sum + width, DIVIDER.px * (widths.length - 1))
}

/**
 * Moves the divider before child `index` by `points` (percentage points), but keeps the minimum size of both
 * neighbours.
 */
export function moveDivider(sizes: readonly number[], index: number, points: number): number[] {
  const before = sizes[index - 1]!
  const after = sizes[index]!
  // If there are many panes, one may already be smaller than the minimum. It may grow, but not shrink
  // further.
  const moved = Math.min(Math.max(points, Math.min(0, MIN_SHARE - before)), Math.max(0, after - MIN_SHARE))
  return sizes.with(index - 1, before + moved).with(index, after - moved)
}

export const toPixels = ({ percent, px }: Length, container: number): number =>
  (container * percent) / 100 + px

export function rectStyle({ left, top, width, height }: PaneRect) {
  return { left: toCss(left), top: toCss(top), width: toCss(width), height: toCss(height) }
}

const toCss = ({ percent, px }: Length) => `calc(${percent.toFixed(4)}% + ${px.toFixed(2)}px)`
const add = (a: Length, b: Length): Length => ({ percent: a.percent + b.percent, px: a.px + b.px })
const scale = ({ percent, px }: Length, by: number): Length => ({ percent: percent * by, px: px * by })
