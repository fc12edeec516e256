import { findPanePath, type PaneLayout } from './paneLayout.ts'

/** Where a pane's column of text stands when the pane is wider. */
export type PaneAlign = 'left' | 'center' | 'right'

/** The outer panes of a row lean towards its middle, so that on a wide screen they are read together. */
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
