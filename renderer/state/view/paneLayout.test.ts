/*
 * Checks the pane tree operations: inserting, splitting, removing, retargeting a drop, repairing
 * slots, and building trees from rows or saved groups. Small trees are built by hand, and `draw`
 * turns the results into short strings to compare. The drop test instead generates every target of
 * several trees and compares two ways of reaching the same result.
 */
import { expect, it } from 'vitest'
import { rebuildGroupView } from './groupView.ts'
import {
  listLayoutPaneIds,
  type PaneAxis,
  type PaneLayout,
  type PaneLayoutTarget,
  removePaneFromLayout,
  repairDuplicatePaneSlots,
} from './paneLayout.ts'
import { adjustTargetAfterRemoval, insertPaneAtTarget, splitPaneAtEdge } from './placePane.ts'
import { buildPaneLayoutFromRows, insertIntoRowLayout, removeFromRowLayout } from './rowLayout.ts'

/** "a|b" stands for columns, "a/b" for rows. */
function draw(layout: PaneLayout | null | undefined): string {
  if (!layout) return ''
  if (layout.kind === 'leaf') return layout.paneId
  // Nested splits get parentheses even if they have the parent's axis, so `(a|x)|b` and `a|x|b`
  // remain distinguishable.
  const children = layout.children.map((child) => (child.kind === 'split' ? `(${draw(child)})` : draw(child)))
  return children.join(layout.axis === 'vertical' ? '|' : '/')
}

const leaf = (paneId: string): PaneLayout => ({ kind: 'leaf', paneId })
const columns = (...children: PaneLayout[]): PaneLayout => ({ kind: 'split', axis: 'vertical', children })
const rows = (...children: PaneLayout[]): PaneLayout => ({ kind: 'split', axis: 'horizontal', children })
const [a, b, c, d] = ['a', 'b', 'c', 'd'].map(leaf) as [PaneLayout, PaneLayout, PaneLayout, PaneLayout]

it.each<[string, PaneLayout, PaneLayoutTarget, string]>([
  ['after a single pane', a, { path: [], axis: 'vertical', index: 1 }, 'a|x'],
  ['before a single pane', a, { path: [], axis: 'vertical', index: 0 }, 'x|a'],
  ['between columns', columns(a, b), { path: [], axis: 'vertical', index: 1 }, 'a|x|b'],
  ['beside rows', rows(a, b), { path: [], axis: 'vertical', index: 1 }, '(a/b)|x'],
  [
    'as a row inside a column',
    columns(a, rows(b, c)),
    { path: [1], axis: 'horizontal', index: 2 },
    'a|(b/c/x)',
  ],
])('inserts a pane %s', (_name, layout, target, expected) => {
  expect(draw(insertPaneAtTarget(layout, target, 'x'))).toBe(expected)
})

it('splits a pane at one of its edges', () => {
  expect(draw(splitPaneAtEdge(columns(a, b), 'b', 'x', 'top'))).toBe('a|(x/b)')
  // The target is the leaf a, not the split around it, so a new split is nested there instead of
  // adding a third column.
  expect(draw(splitPaneAtEdge(columns(a, b), 'a', 'x', 'right'))).toBe('(a|x)|b')
})

it('removes a split when only one of its panes is left', () => {
  // Removing b leaves c alone in its rows, so c takes the place of that split.
  expect(draw(removePaneFromLayout(columns(a, rows(b, c)), 'b'))).toBe('a|c')
  expect(removePaneFromLayout(a, 'a')).toBeNull()
})

it('adjusts the drop target after the dragged pane was removed from the layout', () => {
  // Splits with two children matter here: removing one child collapses the split, which shortens
  // the paths below it. The last tree nests columns directly in columns.
  const layouts = [
    columns(a, b),
    columns(a, b, c),
    columns(a, rows(b, c)),
    rows(columns(a, rows(b, c)), d),
    columns(rows(a, columns(b, c)), d),
    columns(a, columns(b, rows(c, d))),
  ]
  for (const layout of layouts) {
    for (const target of listTargets(layout)) {
      for (const moving of listLayoutPaneIds(layout)) {
        // The reference result inserts first, while the target's path is still valid, and removes
        // the dragged pane afterwards. The new pane is called x so that removing the old one can't
        // hit it.
        const dropped = removePaneFromLayout(insertPaneAtTarget(layout, target, 'x'), moving)
        const place = adjustTargetAfterRemoval(layout, moving, target)
        const moved = insertPaneAtTarget(removePaneFromLayout(layout, moving)!, place, 'x')
        // Both sides carry the layout and the moved pane, so a failure names its case. Flattening
        // is needed because the two orders may nest equal-looking columns differently.
        expect(`${draw(layout)} ${moving}: ${draw(flatten(moved))}`).toBe(
          `${draw(layout)} ${moving}: ${draw(flatten(dropped!))}`,
        )
      }
    }
  }
})

it('assigns a new slot to the second of two panes with the same slot', () => {
  const layout = columns(a, rows(b, a))
  expect(repairDuplicatePaneSlots(layout)).toEqual(columns(a, rows(b, { ...a, slotId: 'a~2' } as PaneLayout)))
  const sound = columns(a, b)
  // `toBe` checks identity: a layout without duplicates must come back as the same object.
  expect(repairDuplicatePaneSlots(sound)).toBe(sound)
})

it("places all panes in rows, even if the stored row lengths don't match", () => {
  expect(draw(buildPaneLayoutFromRows(['a', 'b', 'c']))).toBe('a|b|c')
  // The counts cover two of three panes, so c joins the last row, giving lengths 1 and 2.
  expect(draw(buildPaneLayoutFromRows(['a', 'b', 'c'], [1, 1]))).toBe('a/(b|c)')
  // The zero row is dropped, and 5 is cut to the one pane left.
  expect(draw(buildPaneLayoutFromRows(['a', 'b'], [0, 1, 5]))).toBe('a/b')
  // Index 2 is both the end of the first row and the start of the second. Without a hint the upper
  // row grows; hint 1 picks the lower.
  expect(insertIntoRowLayout([2, 1], 3, 2)).toEqual([3, 1])
  expect(insertIntoRowLayout([2, 1], 3, 2, 1)).toEqual([2, 2])
  expect(insertIntoRowLayout(undefined, 3, 2)).toBeUndefined()
  const view = { kind: 'thread' as const, panes: ['a', 'b', 'c'], rowLayout: [2, 1] }
  // Pane c was alone in the second row, so that row disappears instead of staying as 0.
  expect(removeFromRowLayout(view, new Set([2]))).toEqual([2])
})

it('restores the layout of a group, omits removed threads and includes new ones', () => {
  const saved = { panes: ['a', 'gone', 'b'], paneLayout: rows(a, columns(leaf('gone'), b)) }
  const view = rebuildGroupView('g', [{ id: 'c' }, { id: 'b' }, { id: 'a' }], saved)
  // Without "gone", b moves up to stand below a. The newcomer c is then added as a column to the
  // right of the whole tree.
  expect(draw(view?.paneLayout)).toBe('(a/b)|c')
  expect(view?.panes).toEqual(['a', 'b', 'c'])
  expect(rebuildGroupView('g', [{ id: 'c' }, { id: 'a' }], { panes: ['gone', 'a'] })).toEqual({
    kind: 'thread',
    panes: ['a', 'c'],
    activeGroupId: 'g',
  })
  expect(rebuildGroupView('g', [], saved)).toBeNull()
})

function listTargets(layout: PaneLayout, path: number[] = []): PaneLayoutTarget[] {
  const axes: PaneAxis[] = ['vertical', 'horizontal']
  const own = axes.flatMap((axis) => {
    // A split has one more gap than children along its own axis. Across it, or at a leaf, there
    // are only the places before and after.
    const places = layout.kind === 'split' && layout.axis === axis ? layout.children.length + 1 : 2
    return Array.from({ length: places }, (_, index) => ({ path, axis, index }))
  })
  const children = layout.kind === 'split' ? layout.children : []
  return [...own, ...children.flatMap((child, index) => listTargets(child, [...path, index]))]
}

/** Merges columns inside columns, and rows inside rows, because they look the same. */
function flatten(layout: PaneLayout): PaneLayout {
  if (layout.kind === 'leaf') return layout
  // Children are flattened first, so merging one level here is enough for any depth.
  const children = layout.children
    .map(flatten)
    .flatMap((child) => (child.kind === 'split' && child.axis === layout.axis ? child.children : child))
  return { ...layout, children }
}
