/*
 * Moves from a thread to its neighbour in the order in which the sidebar lists threads. Each
 * command builds a fresh list from the current stores, finds the given thread in it and passes the
 * neighbour's id to `navigateToThread`. The workspace list first decides which projects are shown,
 * then which of their threads are listed, and sorts last. These steps must agree with what the
 * sidebar shows, or the command would jump to a thread that the user can't see there.
 */
import { isHomeProject, type Project } from '../../../contracts/records/projects/project.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import {
  projectInWorkspace,
  threadInWorkspace,
} from '../../../contracts/records/projects/workspaceMembership.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { isCompactLayout } from '../../../runtime/values/viewport.ts'
import { isSideChatThread } from '../../../state/app/sideChats.ts'
import { getProjectGroups } from '../../../projects/groups/useProjectGroups.ts'
import { sortForSidebar } from '../../../sidebar/model/listEntries.ts'
import { resolveProjectFilter } from '../../../sidebar/model/projectFilter.ts'
import { useSidebarUiStore } from '../../../sidebar/useSidebarUiStore.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { navigateToThread } from './navigateToThread.ts'
import { currentWorkspaceId } from '../../../remote/rows/activeWorkspace.ts'
import { isProjectHostOffline } from '../../../remote/servers/availability.ts'

export type Direction = 'next' | 'previous'

/** Opens the next or previous thread of the sidebar, and wraps around at the ends. */
export function cycleThread(thread: Thread, direction: Direction): void {
  openNeighbour(listWorkspaceThreads(), thread, direction)
}

/** Opens the next or previous thread of the same project, and wraps around at the ends. */
export function cycleProjectThread(thread: Thread, direction: Direction): void {
  // Looks only at the threads of this project. Whether the project is disabled, offline or
  // filtered out of the flat list doesn't matter here.
  const isListed = listedThreads()
  const siblings = useAppStore
    .getState()
    .threads.filter((each) => each.projectId === thread.projectId && isListed(each))
  openNeighbour(inSidebarOrder(siblings), thread, direction)
}

function openNeighbour(threads: readonly Thread[], thread: Thread, direction: Direction): void {
  const index = threads.findIndex(({ id }) => id === thread.id)
  // The given thread may be missing from the list, for example because it is archived. A list of
  // one has no neighbour, and wrapping around would reopen the same thread.
  if (index < 0 || threads.length < 2) return
  // With three threads, next from index 2 gives 3 % 3 = 0, the first. Previous from index 0 gives
  // -1 % 3 = -1, which `at` reads as the last.
  const neighbour = threads.at((index + (direction === 'next' ? 1 : -1)) % threads.length)
  if (neighbour) navigateToThread(neighbour.id)
}

function listWorkspaceThreads(): readonly Thread[] {
  const { projects, threads } = useAppStore.getState()
  const isListed = listedThreads()
  const ofProject = (project: Project) =>
    threads.filter((thread) => thread.projectId === project.id && isListed(thread))
  const shown = listShownProjects(projects)
  const isFlat = usePanelStore.getState().threadListLayout === 'flat' || isCompactLayout()
  // The flat list sorts the threads of all shown projects together. The grouped list below sorts
  // within each project and keeps the projects in their own order.
  if (isFlat) {
    const shownIds = new Set(shown.map(({ id }) => id))
    return inSidebarOrder(threads.filter((thread) => shownIds.has(thread.projectId) && isListed(thread)))
  }
  return shown.flatMap((project) => inSidebarOrder(ofProject(project)))
}

function listShownProjects(projects: readonly Project[]): Project[] {
  const { homeScopeEnabled } = useSharedSettingsStore.getState()
  const isInScope = projectsInWorkspace()
  // Home projects come first and depend only on the setting, not on the workspace or `disabled`.
  // Projects with an offline host are left out, except in the compact layout.
  const shown = [
    ...(homeScopeEnabled ? projects.filter(isHomeProject) : []),
    ...projects.filter(
      (project) =>
        !isHomeProject(project) &&
        !project.disabled &&
        isInScope(project) &&
        (isCompactLayout() || !isProjectHostOffline(project)),
    ),
  ]
  const isFlat = isCompactLayout() || usePanelStore.getState().threadListLayout === 'flat'
  // The stored project filter belongs to the flat list, so the grouped list ignores it.
  const stored = isFlat ? useSidebarUiStore.getState().flatListProjectFilter : null
  const filter = resolveProjectFilter(stored, new Set(shown.map(({ id }) => id)), getProjectGroups())
  // Without a resolved filter, `?? true` keeps every project. An empty filter would keep none.
  return shown.filter(({ id }) => filter?.has(id) ?? true)
}

/**
 * Reads the workspace once, when called. Get a new predicate after the workspace changes instead
 * of keeping an old one.
 */
export function projectsInWorkspace(): (project: Project) => boolean {
  const { workspaceId, known } = workspaceScope()
  return (project) => projectInWorkspace(project, workspaceId, known)
}

/**
 * Returns a filter for threads that are neither archived nor side chats, and belong to the current workspace.
 */
function listedThreads(): (thread: Thread) => boolean {
  // Resolved once per list rather than per thread, so that one list can't mix two workspaces.
  const { workspaceId, known } = workspaceScope()
  return (thread) =>
    !thread.archived && !isSideChatThread(thread.id) && threadInWorkspace(thread, workspaceId, known)
}

function workspaceScope() {
  const { workspaces } = useSharedSettingsStore.getState()
  return { workspaceId: currentWorkspaceId(), known: new Set(workspaces.map(({ id }) => id)) }
}

function inSidebarOrder(threads: readonly Thread[]): readonly Thread[] {
  return sortForSidebar(threads, usePanelStore.getState().threadSortMode)
}
