import type { PaneAxis, PaneLayout } from '../../state/view/paneLayout.ts'
import { splitSizesKey } from '../../state/view/splitSizes.ts'
import { insertZoneId } from '../drag/dragData.ts'

/**
 * So many percent of the container, plus so many pixels. In these terms the browser itself follows a change of the
 * container's size: no script runs, and no pane is drawn anew.
 */
export type Length = { percent: number; px: number }
export type PaneRect = Record<'left' | 'top' | 'width' | 'height', Length>

export type PaneDividerRecord = {
  zoneId: string
  /** Of the split that it divides. */
  path: number[]
  axis: PaneAxis
  storageKey: string
  sizes: readonly number[]
  /** What the split's children share: its extent without the dividers. */
  space: Length
  /** Of the child after it. */
  index: number
  rect: PaneRect
}

const DIVIDER: Length = { percent: 0, px: 8 }
const MIN_SHARE = 15
/** The buttons of a new thread's composer take so much. */
const LEAST_PANE_PX = 304
const ZERO: Length = { percent: 0, px: 0 }
const WHOLE: Length = { percent: 100, px: 0 }
export const WHOLE_RECT: PaneRect = { left: ZERO, top: ZERO, width: WHOLE, height: WHOLE }

/** `width`: the container's, once it is known. Columns then keep the least width as far as there is room. */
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

/** What is too narrow grows to its least width, at the cost of the others. */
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
  // Each one that grows may make others too narrow.
  for (;;) {
    const now = fitted()
    const narrow = now.findIndex((size, index) => !isFixed[index] && size < needed[index]! - 1e-9)
    if (narrow < 0) return now
    isFixed[narrow] = true
  }
}

/** In a narrower place the panes keep this width, and it scrolls: a conversation of 100 px can't be read. */
export function leastWidth(layout: PaneLayout): number {
  if (layout.kind === 'leaf') return LEAST_PANE_PX
  const widths = layout.children.map(leastWidth)
  if (layout.axis === 'horizontal') return Math.max(...widths)
  return widths.reduce((sum, width) => sum + width, DIVIDER.px * (widths.length - 1))
}

/** Moves the divider before child `index` by so many points, as far as both neighbours keep their least share. */
export function moveDivider(sizes: readonly number[], index: number, points: number): number[] {
  const before = sizes[index - 1]!
  const after = sizes[index]!
  // In a split of many, a pane may be smaller than that already: it can still grow.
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
