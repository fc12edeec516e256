import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useProjectGroups } from '../../projects/groups/useProjectGroups.ts'
import { useRemoteServerStatuses } from '../../projects/machines/useProjectMachines.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { isSideChatThread } from '../../state/app/sideChats.ts'
import { useAppStore } from '../../state/app/store.ts'
import { emptyDraft, isEmptyDraft } from '../../state/drafts/draftContent.ts'
import {
  useActiveWorkspaceProjectFilter,
  useActiveWorkspaceThreadFilter,
} from '../../state/selectors/workspaces.ts'
import { useSideChatPanelStore } from '../../thread-pane/side-chat/useSideChatPanelStore.ts'
import { useSidebarUiStore } from '../useSidebarUiStore.ts'
import { resolveProjectFilter } from './projectFilter.ts'

export type SidebarModel = ReturnType<typeof useSidebarModel>

export function useWorkspaceProjects(): Project[] {
  const hasHome = useSharedSettingsStore((settings) => settings.homeScopeEnabled)
  const isInWorkspace = useActiveWorkspaceProjectFilter()
  return useAppStore(
    useShallow(({ projects }) =>
      projects.filter((project) => (isHomeProject(project) ? hasHome : isInWorkspace(project))),
    ),
  )
}

/** Returns the threads of the workspace that are neither archived nor side chats. */
export function useListedThreads(isWanted: (thread: Thread) => boolean): Thread[] {
  const isInWorkspace = useActiveWorkspaceThreadFilter()
  // Render again when the side chats change, because `isSideChatThread` depends on them.
  useSideChatPanelStore((sideChats) => sideChats.entries)
  return useAppStore(
    useShallow(({ threads }) =>
      threads.filter(
        (one) => isWanted(one) && !one.archived && isInWorkspace(one) && !isSideChatThread(one.id),
      ),
    ),
  )
}

/**
 * Returns the content of the sidebar's lists that mix the threads of all projects. On a phone, these show
 * either the active threads or the done ones.
 */
export function useSidebarModel() {
  const isCompact = useCompactLayout()
  const workspaceProjects = useWorkspaceProjects()
  const statuses = useRemoteServerStatuses()
  const grouping = useProjectGroups()
  const storedFilter = useSidebarUiStore((ui) => ui.flatListProjectFilter)
  const showDone = useSidebarUiStore((ui) => isCompact && ui.flatListShowDone)

  const projects = useMemo(() => {
    const statusOf = ({ remoteServerId }: Project) => (remoteServerId ? statuses[remoteServerId] : 'online')
    const isInReach = (project: Project) => ['online', 'connecting'].includes(statusOf(project) ?? '')
    // In a wide window, projects on unreachable hosts are hidden. But if no host can be reached, show all
    // projects, because an empty list would look like lost work.
    const showsAll = isCompact || !workspaceProjects.some(isInReach)
    const visibleProjects = workspaceProjects.filter(
      (one) => isHomeProject(one) || (!one.disabled && (showsAll || isInReach(one))),
    )
    const filterableProjectIds = new Set(visibleProjects.map(({ id }) => id))
    return {
      workspaceProjects,
      visibleProjects,
      filterableProjectIds,
      actionableProjects: visibleProjects.filter((project) => statusOf(project) === 'online'),
      projectsById: new Map(visibleProjects.map((project) => [project.id, project])),
      activeProjectFilter: resolveProjectFilter(storedFilter, filterableProjectIds, grouping),
    }
  }, [workspaceProjects, statuses, isCompact, storedFilter, grouping])

  const listableThreads = useListedThreads(({ projectId }) => projects.projectsById.has(projectId))
  return useMemo(() => {
    const passes = ({ projectId }: Thread) => projects.activeProjectFilter?.has(projectId) ?? true
    const visibleThreads = isCompact
      ? listableThreads.filter(({ done }) => done === showDone)
      : listableThreads
    const threadCounts = new Map<string, number>()
    for (const { projectId } of visibleThreads)
      threadCounts.set(projectId, (threadCounts.get(projectId) ?? 0) + 1)
    return {
      ...projects,
      showDone,
      listableThreads,
      threadCounts,
      filteredThreads: visibleThreads.filter(passes),
      doneThreadCount: isCompact
        ? listableThreads.filter((thread) => thread.done && passes(thread)).length
        : 0,
    }
  }, [projects, listableThreads, isCompact, showDone])
}

/**
 * Returns the project that a new thread most likely belongs to: that of the last draft, otherwise one with
 * unsent text, otherwise the one that the user last worked in.
 */
export function useDefaultDraftProjectId(model: SidebarModel): string | undefined {
  const lastId = useAppStore((state) => state.lastDraftProjectId)
  const viewedAt = useAppStore((state) => state.lastViewedAtByThreadId)
  const ids = model.actionableProjects
    .map(({ id }) => id)
    .filter((id) => model.activeProjectFilter?.has(id) ?? true)
  const unsentId = useAppStore(({ draftContents }) =>
    ids.find((id) => !isEmptyDraft(draftContents[id] ?? emptyDraft)),
  )
  if (lastId && ids.includes(lastId)) return lastId
  if (unsentId) return unsentId
  // Prefer the project with the thread that the user viewed last since the page was loaded. `updatedAt` only
  // decides if neither was viewed, or both at the same time, because schedules and other devices change it,
  // too.
  const compareUse = (one: Thread, other: Thread) =>
    (viewedAt[one.id] ?? 0) - (viewedAt[other.id] ?? 0) || (one.updatedAt > other.updatedAt ? 1 : -1)
  let latest: Thread | undefined
  for (const thread of model.listableThreads)
    if (ids.includes(thread.projectId) && (!latest || compareUse(thread, latest) > 0)) latest = thread
  return latest?.projectId ?? ids[0]
}
