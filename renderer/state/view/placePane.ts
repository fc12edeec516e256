import {
  findLayoutNode,
  findPanePath,
  type PaneAxis,
  type PaneEdge,
  type PaneLayout,
  type PaneLayoutTarget,
  type PaneLeaf,
} from './paneLayout.ts'

/**
 * Inserts a pane into the tree of splits. If the target is a split in the same direction, the pane becomes
 * one of its children. Otherwise the target is split to make room.
 */
export function insertPaneAtTarget(
  layout: PaneLayout,
  target: PaneLayoutTarget,
  paneId: string,
  slotId?: string,
): PaneLayout {
  const { axis, index } = target
  const leaf = createLeaf(paneId, slotId)
  return replaceNode(layout, target.path, (node) => {
    if (node.kind === 'split' && node.axis === axis) {
      return { ...node, children: node.children.toSpliced(index, 0, leaf) }
    }
    return { kind: 'split', axis, children: index === 0 ? [leaf, node] : [node, leaf] }
  })
}

/** Splits the space of a pane between it and a new one. */
export function splitPaneAtEdge(
  layout: PaneLayout,
  targetPaneId: string,
  paneId: string,
  edge: PaneEdge,
  slotId?: string,
): PaneLayout {
  const path = findPanePath(layout, targetPaneId)
  if (!path) return layout
  const axis: PaneAxis = edge === 'left' || edge === 'right' ? 'vertical' : 'horizontal'
  const index = edge === 'left' || edge === 'top' ? 0 : 1
  return insertPaneAtTarget(layout, { path, axis, index }, paneId, slotId)
}

/** Returns where to add a pane if no other place is given: to the right of all others. */
export function rightmostColumn(layout: PaneLayout): PaneLayoutTarget {
  const isRowOfColumns = layout.kind === 'split' && layout.axis === 'vertical'
  return { path: [], axis: 'vertical', index: isRowOfColumns ? layout.children.length : 1 }
}

/** Returns where to add a pane that should come right before another one in the order of the tree. */
export function placeBefore(layout: PaneLayout, paneId: string): PaneLayoutTarget {
  const path = findPanePath(layout, paneId) ?? []
  const parent = findLayoutNode(layout, path.slice(0, -1))
  if (path.length === 0 || parent?.kind !== 'split') return { path: [], axis: 'vertical', index: 0 }
  return { path: path.slice(0, -1), axis: parent.axis, index: path.at(-1) ?? 0 }
}

/**
 * Adjusts a drop target that was found while the dragged pane was still in the tree. Returns the path to the
 * same place in the tree without that pane.
 */
export function adjustTargetAfterRemoval(
  layout: PaneLayout,
  removedPaneId: string,
  target: PaneLayoutTarget,
): PaneLayoutTarget {
  const removedPath = findPanePath(layout, removedPaneId)
  const removedIndex = removedPath?.at(-1)
  if (!removedPath || removedIndex === undefined) return target
  const parentPath = removedPath.slice(0, -1)
  const parent = findLayoutNode(layout, parentPath)
  const isInParent = parentPath.every((step, depth) => step === target.path[depth])
  if (parent?.kind !== 'split' || !isInParent) return target

  // If a split has only two children and one is removed, the other one takes the place of the split.
  const heir = parent.children.length === 2 ? parent.children[1 - removedIndex] : undefined
  const [childIndex, ...rest] = target.path.slice(parentPath.length)

  if (childIndex !== undefined && childIndex !== removedIndex) {
    const shifted = heir ? [] : [childIndex - (removedIndex < childIndex ? 1 : 0)]
    return { ...target, path: [...parentPath, ...shifted, ...rest] }
  }
  // A pane dropped on its own edge returns to where it was.
  const { axis, index } =
    childIndex === removedIndex ? { axis: parent.axis, index: removedIndex } : { ...target }
  const isAmongChildren = axis === parent.axis
  const newIndex = isAmongChildren && removedIndex < index ? index - 1 : index
  if (!heir) return { path: parentPath, axis, index: newIndex }
  const end = heir.kind === 'split' && heir.axis === axis ? heir.children.length : 1
  return { path: parentPath, axis, index: newIndex === 0 ? 0 : end }
}

function createLeaf(paneId: string, slotId?: string): PaneLeaf {
  return { kind: 'leaf', paneId, ...(slotId !== undefined && { slotId }) }
}

function replaceNode(
  layout: PaneLayout,
  path: readonly number[],
  change: (node: PaneLayout) => PaneLayout,
): PaneLayout {
  const [index, ...rest] = path
  if (index === undefined) return change(layout)
  if (layout.kind === 'leaf') return layout
  const children = layout.children.map((child, i) => (i === index ? replaceNode(child, rest, change) : child))
  return { ...layout, children }
}
