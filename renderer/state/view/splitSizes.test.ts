/*
 * Checks how split sizes are stored, read back, carried from one split to another and renamed when
 * panes swap. Each test gets a fresh `localStorage` stub backed by `texts`, which lets tests plant
 * broken entries directly.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestWebStorage } from '../testWebStorage.ts'
import type { PaneLayout, PaneSplit } from './paneLayout.ts'
import {
  carrySplitSizes,
  readSplitSizes,
  renamePaneSizeKeys,
  splitSizesKey,
  writeSplitSizes,
} from './splitSizes.ts'

let texts: Map<string, string>

beforeEach(() => {
  texts = new Map()
  vi.stubGlobal('localStorage', createTestWebStorage(texts))
  // Vitest runs a function returned from `beforeEach` as cleanup after the test.
  return () => vi.unstubAllGlobals()
})

function columns(...children: (string | PaneLayout)[]): PaneSplit {
  const nodes = children.map((child) =>
    typeof child === 'string' ? ({ kind: 'leaf', paneId: child } as const) : child,
  )
  return { kind: 'split', axis: 'vertical', children: nodes }
}
const rows = (...children: (string | PaneLayout)[]) => ({
  ...columns(...children),
  axis: 'horizontal' as const,
})
const sizesOf = (split: PaneSplit) =>
  readSplitSizes(splitSizesKey(split), split.children.length).map((size) => Math.round(size * 10) / 10)
const setSizes = (split: PaneSplit, ...sizes: number[]) => writeSplitSizes(splitSizesKey(split), sizes)

// In the first case c gets a third, and a and b share the remaining 66.7 at 30 to 70, giving 20
// and 46.7. When b closes, 20 and 60 are scaled from 80 to 100, giving 25 and 75.
it.each<[string, PaneSplit, number[], PaneSplit, number[]]>([
  ['a new pane gets an equal share', columns('a', 'b'), [30, 70], columns('a', 'b', 'c'), [20, 46.7, 33.3]],
  ['sizes stay in place when panes move', columns('a', 'b'), [30, 70], columns('b', 'a'), [30, 70]],
  [
    'the space of a closed pane is distributed',
    columns('a', 'b', 'c'),
    [20, 20, 60],
    columns('a', 'c'),
    [25, 75],
  ],
  [
    'a pane keeps its total size when it is split',
    columns('a', 'b'),
    [30, 70],
    columns('a', rows('b', 'c')),
    [30, 70],
  ],
  ['rows do not take over the sizes of columns', columns('a', 'b'), [30, 70], rows('a', 'b'), [50, 50]],
])('%s', (_name, before, sizes, after, expected) => {
  setSizes(before, ...sizes)
  carrySplitSizes(before, after)
  expect(sizesOf(after)).toEqual(expected)
})

it('uses equal sizes if the stored ones are invalid', () => {
  const split = columns('a', 'b')
  // In order: wrong count, a non-number, a zero sum, broken JSON, and a negative size despite a
  // sum of 100.
  for (const text of ['[100]', '["a",1]', '[0,0]', '{', '[-10,110]']) {
    texts.set(splitSizesKey(split), text)
    expect(sizesOf(split)).toEqual([50, 50])
  }
})

it('swaps two panes in all stored sizes without losing any', () => {
  // Each split's renamed key is the other's existing key, so renaming one entry at a time could
  // overwrite the second before it is read.
  const [first, second] = [columns('a', 'b'), columns('b', 'a')]
  setSizes(first, 30, 70)
  setSizes(second, 80, 20)
  setSizes(columns('c', 'd'), 10, 90)
  texts.set('quorvane-pane-sizes:broken', 'x')
  renamePaneSizeKeys(
    new Map([
      ['a', 'b'],
      ['b', 'a'],
    ]),
  )
  expect([first, second, columns('c', 'd')].map(sizesOf)).toEqual([
    [80, 20],
    [30, 70],
    [10, 90],
  ])
  expect(texts.get('quorvane-pane-sizes:broken')).toBe('x')
})
