/*
 * Checks how a pointer position becomes a pane drop or a dock placement, without a page or a real
 * drag. The cases share one 200 by 100 box and a row of two panes, so the result varies with the
 * pane, the point and what is dragged.
 */
import { expect, it } from 'vitest'
import type { PaneLayout } from '../../state/view/paneLayout.ts'
import { dockPlacementAt, resolvePaneDrop } from './resolveDrop.ts'

const box = { left: 100, top: 100, width: 200, height: 100 }
const row: PaneLayout = {
  kind: 'split',
  axis: 'vertical',
  children: ['a', 'b'].map((paneId) => ({ kind: 'leaf', paneId })),
}

// With x from 100 to 300, x = 130 gives 30 / 200 = 0.15, which is exactly the limit and still
// counts as the edge.
it.each([
  ['the centre of a pane replaces it', 'b', 200, 150, { kind: 'replace', paneId: 'b' }],
  ['an outer edge splits the pane', 'a', 130, 150, { kind: 'split-pane', edge: 'left' }],
  [
    'an edge between two panes inserts a pane',
    'b',
    120,
    150,
    { kind: 'insert-split', zoneId: 'pane-insert:vertical::1' },
  ],
  ['the top edge of a pane splits it', 'b', 200, 105, { kind: 'split-pane', edge: 'top' }],
])('a drop on %s', (_name, paneId, x, y, indicator) => {
  expect(resolvePaneDrop({ type: 'new-thread', projectId: 'p' }, paneId, row, box, { x, y })).toMatchObject(
    indicator,
  )
})

it('dropping a pane on itself does nothing', () => {
  expect(resolvePaneDrop({ type: 'pane', paneId: 'a' }, 'a', row, box, { x: 105, y: 150 })).toBeNull()
})

it('a dock has two drop areas along its length, and none while it is very small', () => {
  const point = { x: 110, y: 160 }
  expect(dockPlacementAt('right-panel', box, point)).toBe('bottom')
  expect(dockPlacementAt('bottom-panel', box, point)).toBe('left')
  // The point is still inside the narrowed box (110 lies between 100 and 123), so the null comes
  // from the size limit.
  expect(dockPlacementAt('bottom-panel', { ...box, width: 23 }, point)).toBeNull()
})
