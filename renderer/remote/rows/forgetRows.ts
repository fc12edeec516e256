import type { Project } from '../../contracts/records/projects/project.ts'
import { keepTextOfProject, keepTextOfThread } from '../../threads/submissions/keepTextOfRemoved.ts'
import { getManagedAuthority } from '../../runtime/managed/authority.ts'
import { appNotices } from '../../state/app/notices.ts'
import { useAppStore } from '../../state/app/store.ts'
import { removePanes, shownPanes } from '../../state/view/viewPanes.ts'
import type { OwnedRecord } from '../../threads/hostConnectionAdapter.ts'
import { settlePendingProject } from '../catalog/removalPendingProjects.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import { useVisualUiViewStateStore } from '../../timeline/visuals/useVisualUiViewStateStore.ts'
import { forgetProjectPanels } from '../../threads/actions/projects/forgetProjectPanels.ts'

export interface VisualThread {
  /** The id of the thread in this window. */
  viewThreadId: string
  hostThreadId: string
  /** The `desktopId` of the thread's host, if it is known. */
  visualHostId: string | undefined
}

/** Deletes what this window stores about a thread that no longer exists. Unsent text is kept for the user. */
export function forgetVisualThread(
  { viewThreadId, hostThreadId, visualHostId }: VisualThread,
  options?: { keepsDraft: boolean },
): void {
  if (!options?.keepsDraft) keepTextOfThread(viewThreadId)
  useVisualUiViewStateStore.getState().forgetThread(visualHostId, hostThreadId)
  // `keepTextOfThread` deletes the draft, once its text is stored elsewhere.
  useAppStore.getState().deleteThread(viewThreadId, { keepsDraft: true })
}

/** Deletes the view state of panels that the thread's agent has created. */
export function forgetThreadVisuals({ id, remoteServerId, remoteId }: OwnedRecord): void {
  const hostId = remoteServerId
    ? findRemoteServer(remoteServers.getState(), remoteServerId)?.desktopId
    : getManagedAuthority()?.ref.hostDesktopId
  useVisualUiViewStateStore.getState().forgetThread(hostId, remoteId ?? id)
}

/**
 * Deletes what this window stores about a project that its host no longer has. Unsent text is kept for the
 * user. If another client removed the project, pass it as `removedElsewhere`, so that the user is notified
 * about that text. Set `isHidden` if the host still has the project.
 */
export function forgetProjectLocally(
  projectId: string,
  {
    keepsDrafts = false,
    removedElsewhere,
    isHidden = false,
  }: { keepsDrafts?: boolean; removedElsewhere?: Project; isHidden?: boolean } = {},
): void {
  settlePendingProject(projectId)
  if (!keepsDrafts) keepTextOfProject(projectId, removedElsewhere)
  useAppStore.getState().deleteProject(projectId, { alreadyHidden: true, keepsDrafts: true })
  forgetProjectPanels(projectId, { isHidden })
}

/** Closes the panes of threads that were archived in another client. */
export function closeThreadPanes(threadIds: readonly string[]): void {
  const shown = shownPanes(useAppStore.getState().view).filter((id) => threadIds.includes(id))
  useAppStore.setState(({ view }) => ({ view: removePanes(view, threadIds) }))
  shown.forEach((id) => appNotices.shownThreadArchived.send(id))
}
