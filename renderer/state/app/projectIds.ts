import { mapLeaves } from '../view/paneLayout.ts'
import type { SavedGroupLayout, WorkspaceView } from '../view/workspaceView.ts'
import { remapDraftPaneId } from '../drafts/draftPaneId.ts'

/*
 * If two projects turn out to be the same folder, one of them is dropped, and everything stored under its id
 * moves to the other.
 */

/** Maps the id of a dropped project to that of the project that replaces it. */
export type ProjectIdMap = ReadonlyMap<string, string>

export function remapThreadProjectIds<T extends { projectId: string }>(records: T[], ids: ProjectIdMap): T[] {
  if (!records.some((record) => ids.has(record.projectId))) return records
  return records.map((record) => {
    const projectId = ids.get(record.projectId)
    return projectId === undefined ? record : { ...record, projectId }
  })
}

export function remapViewProjectIds(view: WorkspaceView, ids: ProjectIdMap): WorkspaceView {
  if (view.kind === 'thread') return remapPanes(view, ids)
  if (view.kind !== 'draft' && view.kind !== 'experiment') return view
  const projectId = ids.get(view.projectId)
  return projectId === undefined ? view : { ...view, projectId }
}

export function remapGroupLayoutPaneIds(
  layouts: Record<string, SavedGroupLayout>,
  ids: ProjectIdMap,
): Record<string, SavedGroupLayout> {
  const entries = Object.entries(layouts).map(([id, layout]) => [id, remapPanes(layout, ids)] as const)
  return entries.every(([id, layout]) => layout === layouts[id]) ? layouts : Object.fromEntries(entries)
}

/**
 * Moves the entries of a record keyed by project id. `merge` combines a moved entry with one already there.
 */
export function renameRecordKeys<T>(
  record: Record<string, T>,
  ids: ProjectIdMap,
  merge: (kept: T, moved: T) => T = (kept) => kept,
): Record<string, T> {
  const moving = [...ids].filter(([oldId]) => Object.hasOwn(record, oldId))
  if (moving.length === 0) return record
  const renamed = { ...record }
  for (const [oldId, newId] of moving) {
    const moved = renamed[oldId] as T
    renamed[newId] = Object.hasOwn(renamed, newId) ? merge(renamed[newId] as T, moved) : moved
    delete renamed[oldId]
  }
  return renamed
}

function remapPanes<T extends SavedGroupLayout>(layout: T, ids: ProjectIdMap): T {
  const panes = layout.panes.map((paneId) => remapDraftPaneId(paneId, ids))
  const paneLayout =
    layout.paneLayout &&
    mapLeaves(layout.paneLayout, (leaf) => {
      const paneId = remapDraftPaneId(leaf.paneId, ids)
      return paneId === leaf.paneId ? leaf : { ...leaf, paneId }
    })
  const same = paneLayout === layout.paneLayout && panes.every((id, index) => id === layout.panes[index])
  return same ? layout : { ...layout, panes, ...(paneLayout && { paneLayout }) }
}
