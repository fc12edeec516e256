/*
 * Checks the arithmetic of pane layouts: how splits become rectangles, how far a divider may move,
 * and when columns get their minimum width. The lengths mix percent and pixels, so the tests
 * convert them to whole pixels for a given container before comparing.
 */
import { expect, it } from 'vitest'
import type { PaneLayout } from '../../state/view/paneLayout.ts'
import { layoutPaneRects, leastWidth, moveDivider, type PaneRect, toPixels } from './layoutPaneRects.ts'

const leaf = (paneId: string): PaneLayout => ({ kind: 'leaf', paneId })
/**
 * The size leaves round numbers after the 8 px dividers: 1016 - 2 * 8 = 1000 px for three columns,
 * and 608 - 8 = 600 px for two rows.
 */
const inWindow = ({ left, top, width, height }: PaneRect) =>
  [toPixels(left, 1016), toPixels(top, 608), toPixels(width, 1016), toPixels(height, 608)].map(Math.round)

it('divides the space between the dividers among the panes, also in nested splits', () => {
  const stack: PaneLayout = { kind: 'split', axis: 'horizontal', children: [leaf('b'), leaf('c')] }
  const { panes, dividers } = layoutPaneRects(
    { kind: 'split', axis: 'vertical', children: [leaf('a'), stack, leaf('d')] },
    (_key, count) => (count === 3 ? [25, 50, 25] : [50, 50]),
  )
  expect(Object.fromEntries([...panes].map(([id, rect]) => [id, inWindow(rect)]))).toEqual({
    a: [0, 0, 250, 608],
    b: [258, 0, 500, 300],
    c: [258, 308, 500, 300],
    d: [766, 0, 250, 608],
  })
  expect(dividers.map(({ zoneId, rect }) => [zoneId, inWindow(rect)])).toEqual([
    ['pane-insert:vertical::1', [250, 0, 8, 608]],
    ['pane-insert:horizontal:1:1', [258, 300, 500, 8]],
    ['pane-insert:vertical::2', [758, 0, 8, 608]],
  ])
})

// The divider is the one between the first two panes. In the second case, the first pane may only
// lose 25 - 15 = 10 points, so a move of -40 becomes -10.
it.each([
  ['resizes only the panes beside it', [25, 50, 25], 10, [35, 40, 25]],
  ['stops at the minimum size of a pane', [25, 50, 25], -40, [15, 60, 25]],
  ['can enlarge a pane that is too small', [10, 40, 50], 2, [12, 38, 50]],
  ['cannot shrink a pane that is too small', [10, 40, 50], -2, [10, 40, 50]],
])('a divider %s', (_name, sizes, points, moved) => {
  expect(moveDivider(sizes, 1, points)).toEqual(moved)
})

it('keeps each pane wide enough to be read', () => {
  const columns = (...children: PaneLayout[]): PaneLayout => ({ kind: 'split', axis: 'vertical', children })
  // Each new pane took half of the one before.
  const layout = columns(columns(columns(leaf('a'), leaf('b')), leaf('c')), leaf('d'))
  const widthsIn = (width: number) =>
    [...layoutPaneRects(layout, () => [50, 50], width).panes.values()].map((rect) =>
      Math.round(toPixels(rect.width, width)),
    )
  // Four panes of 304 px and three dividers of 8 px.
  expect(leastWidth(layout)).toBe(1240)
  expect(widthsIn(1240)).toEqual([304, 304, 304, 304])
  // The outer halves would be 796 px, but the three nested panes need 928 px, so `d` gets the
  // remaining 664 px.
  expect(widthsIn(1600)).toEqual([304, 304, 304, 664])
  expect(widthsIn(2600)).toEqual([318, 318, 644, 1296])
})
