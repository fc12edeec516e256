import { findPanePath, type PaneLayout } from './paneLayout.ts'

/** Where the text column of a pane is, if the pane is wider than the column. */
export type PaneAlign = 'left' | 'center' | 'right'

/**
 * The outer panes of a row align towards its middle, so that they are easy to read together on a wide screen.
 */
export function paneAlignIn(layout: PaneLayout, paneId: string): PaneAlign {
  let align: PaneAlign = 'center'
  let node = layout
  for (const index of findPanePath(layout, paneId) ?? []) {
    if (node.kind !== 'split') break
    if (node.axis === 'vertical') {
      align = index === 0 ? 'right' : index === node.children.length - 1 ? 'left' : 'center'
    }
    node = node.children[index]!
  }
  return align
}
