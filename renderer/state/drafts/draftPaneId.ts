import type { ProjectIdMap } from '../app/projectIds.ts'

/*
 * If a pane shows a project's new-thread page, the pane's id is "draft:<projectId>#<uuid>". If the page fills
 * the whole window, its id has no "#<uuid>".
 */

const prefix = 'draft:'

export function createDraftPaneId(projectId: string): string {
  return `${prefix}${projectId}#${randomSuffix()}`
}

export function isDraftPaneId(paneId: string): boolean {
  return paneId.startsWith(prefix)
}

export function getDraftPaneProjectId(paneId: string): string | null {
  if (!isDraftPaneId(paneId)) return null
  const end = paneId.indexOf('#')
  return paneId.slice(prefix.length, end === -1 ? undefined : end)
}

/**
 * A key for the composer of a pane. All panes with a project's new-thread view share the project's draft, so
 * they share a key. For a thread, the key is its id.
 */
export function paneComposerKey(paneId: string): string {
  const projectId = getDraftPaneProjectId(paneId)
  return projectId === null ? paneId : `${prefix}${projectId}`
}

export function remapDraftPaneId(paneId: string, ids: ProjectIdMap): string {
  const projectId = getDraftPaneProjectId(paneId)
  const newId = projectId === null ? undefined : ids.get(projectId)
  if (projectId === null || newId === undefined) return paneId
  return `${prefix}${newId}${paneId.slice(prefix.length + projectId.length)}`
}

function randomSuffix(): string {
  // The page already adds `randomUUID` if the browser lacks it, as over plain HTTP. The code below also works
  // without it.
  if (typeof crypto !== 'undefined' && 'randomUUID' in crypto) return crypto.randomUUID()
  return `${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`
}
