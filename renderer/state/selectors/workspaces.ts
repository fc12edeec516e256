/*
 * Provides filters that tell whether a project or thread belongs to the workspace shown, and the
 * ids of the projects hidden by it. The filters combine the shown workspace with the set of known
 * workspace ids, and stay the same function until one of these changes.
 */
import { useCallback, useMemo } from 'react'
import { useShallow } from 'zustand/shallow'
import { isHomeProject, type Project, type Workspace } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import {
  projectInWorkspace,
  threadInWorkspace,
} from '../../contracts/records/projects/workspaceMembership.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useAppStore } from '../app/store.ts'
import { isCompactBrowserClient } from '../../runtime/clientRuntime.ts'
import { useActiveWorkspaceId, useBoundWorkspaceId } from '../../remote/rows/activeWorkspace.ts'

const idsByList = new WeakMap<readonly Workspace[], ReadonlySet<string>>()

function knownWorkspaceIds(workspaces: readonly Workspace[]): ReadonlySet<string> {
  let ids = idsByList.get(workspaces)
  // Built once per list, so the store selector below returns a stable set as long as the settings
  // keep the same `workspaces` array.
  if (!ids) idsByList.set(workspaces, (ids = new Set(workspaces.map(({ id }) => id))))
  return ids
}

const useKnownWorkspaceIds = () => useSharedSettingsStore(({ workspaces }) => knownWorkspaceIds(workspaces))

/** Undefined if all workspaces are shown. */
function useShownWorkspaceId(): string | undefined {
  // Both hooks run before the choice, because hooks may not be called conditionally. A compact
  // browser client follows the bound workspace, others the active one.
  const boundId = useBoundWorkspaceId()
  const activeId = useActiveWorkspaceId()
  return isCompactBrowserClient() ? boundId : activeId
}

export function useActiveWorkspaceProjectFilter(): (project: Pick<Project, 'workspaceId'>) => boolean {
  const workspaceId = useShownWorkspaceId()
  const known = useKnownWorkspaceIds()
  return useCallback((project) => projectInWorkspace(project, workspaceId, known), [workspaceId, known])
}

export function useActiveWorkspaceThreadFilter(): (thread: Pick<Thread, 'workspaceId'>) => boolean {
  const workspaceId = useShownWorkspaceId()
  const known = useKnownWorkspaceIds()
  return useCallback((thread) => threadInWorkspace(thread, workspaceId, known), [workspaceId, known])
}

export function useHiddenWorkspaceProjectIds(): ReadonlySet<string> {
  const isVisible = useActiveWorkspaceProjectFilter()
  // The home project is never among these ids, even if the filter rejects it.
  const ids = useProjectIds((project) => !isVisible(project))
  // `ids` keeps its identity while its content is equal, so the set is rebuilt only when the
  // hidden projects change.
  return useMemo(() => new Set(ids), [ids])
}

/**
 * Returns the ids of the matching projects. Excludes the home project, which stands for work outside any
 * folder and belongs to no workspace.
 */
function useProjectIds(isIncluded: (project: Project) => boolean): string[] {
  // `flatMap` filters and maps in one pass: an empty array adds nothing. The result is a new array
  // each time, so without the shallow comparison every store change would render again.
  return useAppStore(
    useShallow(({ projects }) =>
      projects.flatMap((project) => (!isHomeProject(project) && isIncluded(project) ? project.id : [])),
    ),
  )
}
