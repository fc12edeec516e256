/*
 * Turns a pointer position over a pane or a dock into the change that a drop there would make. For
 * a pane, the nearest edge is found first, then the layout tree decides whether that edge is a
 * divider between siblings or a place to split the pane. Docks skip the tree and compare the point
 * with the middle of their box. The functions keep no state, and null means that a drop does
 * nothing.
 */
import { findLayoutNode, findPanePath, type PaneEdge, type PaneLayout } from '../../state/view/paneLayout.ts'
import { insertZoneId, type PaneDropIndicator, type PanelDockZone, type PaneSource } from './dragData.ts'

export type Point = { x: number; y: number }
export type Box = { left: number; top: number; width: number; height: number }

/** How much of a pane counts as its edge, on each side. A drop there splits the pane. */
const EDGE_SHARE = 0.15
const MIN_DOCK_ZONE_PX = 24

export function resolvePaneDrop(
  source: PaneSource,
  paneId: string,
  layout: PaneLayout,
  box: Box,
  point: Point,
): PaneDropIndicator | null {
  if (source.type === 'pane' && source.paneId === paneId) return null
  const edge = edgeAt(box, point)
  if (!edge) return { kind: 'replace', paneId }
  // An edge falls back to splitting the pane when no sibling lies beyond it in that direction.
  return edgeInsertTarget(layout, paneId, edge) ?? { kind: 'split-pane', paneId, edge }
}

/** Returns the edge that is near the point, or null in the centre. */
function edgeAt({ left, top, width, height }: Box, { x, y }: Point): PaneEdge | null {
  // Distances are shares of the pane's own width or height, so a wide pane has wider side edges.
  // In a pane of 200 by 100, the left edge is 30 px deep and the top edge 15 px.
  const distances: [PaneEdge, number][] = [
    ['left', (x - left) / width],
    ['right', (left + width - x) / width],
    ['top', (y - top) / height],
    ['bottom', (top + height - y) / height],
  ]
  // The comparison is strict, so at equal distances in a corner the earlier entry wins: left and
  // right go before top and bottom.
  const [edge, distance] = distances.reduce((nearest, next) => (next[1] < nearest[1] ? next : nearest))
  return distance <= EDGE_SHARE ? edge : null
}

/** A drop on an edge between two panes counts as a drop on the divider between them. */
function edgeInsertTarget(layout: PaneLayout, paneId: string, edge: PaneEdge): PaneDropIndicator | null {
  const panePath = findPanePath(layout, paneId)
  // An empty path means that the pane is the whole layout, so it has no parent whose children
  // could take another pane.
  if (!panePath?.length) return null
  const path = panePath.slice(0, -1)
  const parent = findLayoutNode(layout, path)
  const axis = edge === 'left' || edge === 'right' ? 'vertical' : 'horizontal'
  if (parent?.kind !== 'split' || parent.axis !== axis) return null
  // The index is the gap between children: the right edge of child 0 and the left edge of child 1
  // both give 1, and so the same zone.
  const index = panePath.at(-1)! + (edge === 'left' || edge === 'top' ? 0 : 1)
  // Gaps 0 and `children.length` are the outer ends of the split, with a pane on one side only.
  if (index === 0 || index === parent.children.length) return null
  return { kind: 'insert-split', target: { path, axis, index }, zoneId: insertZoneId(axis, path, index) }
}

export function dockPlacementAt(zone: PanelDockZone, box: Box, point: Point): PaneEdge | null {
  if (Math.min(box.width, box.height) < MIN_DOCK_ZONE_PX || !containsPoint(box, point)) return null
  if (zone === 'right-panel') return point.y < box.top + box.height / 2 ? 'top' : 'bottom'
  return point.x < box.left + box.width / 2 ? 'left' : 'right'
}

export function containsPoint({ left, top, width, height }: Box, { x, y }: Point): boolean {
  return x >= left && x <= left + width && y >= top && y <= top + height
}
