/** One pane. `slotId` identifies the place where its content stays mounted, and defaults to the pane's id. */
export type PaneLeaf = { kind: 'leaf'; paneId: string; slotId?: string }
/** `vertical` puts the children side by side as columns, `horizontal` stacks them as rows. */
export type PaneAxis = 'vertical' | 'horizontal'
export type PaneSplit = { kind: 'split'; axis: PaneAxis; children: PaneLayout[] }
/** A split has at least two children. Each pane has its own `slotId`, and keeps it when it moves. */
export type PaneLayout = PaneLeaf | PaneSplit

/** An insertion point: the node at `path` (child indexes from the root) and a place among its children. */
export type PaneLayoutTarget = { path: number[]; axis: PaneAxis; index: number }
export type PaneEdge = 'left' | 'right' | 'top' | 'bottom'
export type PaneTarget = { paneId: string; edge: PaneEdge }

export function listLayoutPaneIds(layout: PaneLayout): string[] {
  return listLeaves(layout).map((leaf) => leaf.paneId)
}

export function findPaneSlotId(layout: PaneLayout, paneId: string): string | undefined {
  return listLeaves(layout).find((leaf) => leaf.paneId === paneId)?.slotId
}

/** Returns the child indexes that lead from the root to the pane's leaf. */
export function findPanePath(layout: PaneLayout, paneId: string): number[] | undefined {
  if (layout.kind === 'leaf') return layout.paneId === paneId ? [] : undefined
  for (const [index, child] of layout.children.entries()) {
    const path = findPanePath(child, paneId)
    if (path) return [index, ...path]
  }
  return undefined
}

export function findLayoutNode(layout: PaneLayout, path: readonly number[]): PaneLayout | undefined {
  let node: PaneLayout | undefined = layout
  for (const index of path) node = node?.kind === 'split' ? node.children[index] : undefined
  return node
}

/**
 * Returns the tree with every pane changed by `change`. A split keeps its identity if none of its children
 * changed.
 */
export function mapLeaves(layout: PaneLayout, change: (leaf: PaneLeaf) => PaneLeaf): PaneLayout {
  if (layout.kind === 'leaf') return change(layout)
  const children = layout.children.map((child) => mapLeaves(child, change))
  return children.every((child, index) => child === layout.children[index]) ? layout : { ...layout, children }
}

/**
 * Removes the pane's leaf. A split with one child left is replaced by that child. Returns null if it was the
 * only leaf.
 */
export function removePaneFromLayout(layout: PaneLayout, paneId: string): PaneLayout | null {
  if (layout.kind === 'leaf') return layout.paneId === paneId ? null : layout
  const children = layout.children.flatMap((child) => removePaneFromLayout(child, paneId) ?? [])
  if (
    children.length === layout.children.length &&
    children.every((child, i) => child === layout.children[i])
  ) {
    return layout
  }
  return children.length > 1 ? { ...layout, children } : (children[0] ?? null)
}

/** Swaps two panes, whose contents stay mounted. */
export function swapLayoutPanes(layout: PaneLayout, paneId: string, otherPaneId: string): PaneLayout {
  const leaves = listLeaves(layout)
  const pane = leaves.find((leaf) => leaf.paneId === paneId)
  const other = leaves.find((leaf) => leaf.paneId === otherPaneId)
  if (!pane || !other) return layout
  return mapLeaves(layout, (leaf) => (leaf === pane ? other : leaf === other ? pane : leaf))
}

/**
 * Gives each pane its own slot id, which identifies its mounted content. Stored layouts may contain the same
 * id twice, and two panes would then compete for the same content.
 */
export function repairDuplicatePaneSlots(layout: PaneLayout): PaneLayout {
  const taken = new Set(listLeaves(layout).map(slotKey))
  const seen = new Set<string>()
  return mapLeaves(layout, (leaf) => {
    const key = slotKey(leaf)
    if (!seen.has(key)) {
      seen.add(key)
      return leaf
    }
    let copy = 2
    while (taken.has(`${key}~${copy}`)) copy += 1
    const slotId = `${key}~${copy}`
    taken.add(slotId)
    return { ...leaf, slotId }
  })
}

function listLeaves(layout: PaneLayout): PaneLeaf[] {
  return layout.kind === 'leaf' ? [layout] : layout.children.flatMap(listLeaves)
}

function slotKey(leaf: PaneLeaf): string {
  return leaf.slotId ?? leaf.paneId
}
