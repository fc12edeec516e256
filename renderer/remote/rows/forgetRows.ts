import type { Project } from '../../contracts/records/projects/project.ts'
import { keepTextOfProject, keepTextOfThread } from '../../threads/submissions/keepTextOfGone.ts'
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
  /** The thread's id in this window. */
  viewThreadId: string
  hostThreadId: string
  /** The desktop id of the host, where it is known. */
  visualHostId: string | undefined
}

/** A thread is gone for good, with everything that this window kept about it. */
export function forgetVisualThread(
  { viewThreadId, hostThreadId, visualHostId }: VisualThread,
  options?: { keepsDraft: boolean },
): void {
  if (!options?.keepsDraft) keepTextOfThread(viewThreadId)
  useVisualUiViewStateStore.getState().forgetThread(visualHostId, hostThreadId)
  useAppStore.getState().deleteThread(viewThreadId, options)
}

/** What the user did in panels that the thread's agent drew. */
export function forgetThreadVisuals({ id, remoteServerId, remoteId }: OwnedRecord): void {
  const hostId = remoteServerId
    ? findRemoteServer(remoteServers.getState(), remoteServerId)?.desktopId
    : getManagedAuthority()?.ref.hostDesktopId
  useVisualUiViewStateStore.getState().forgetThread(hostId, remoteId ?? id)
}

/** The project's host no longer has it. It is given with its name where somebody else has removed it, who the user must hear of. */
export function forgetProjectLocally(
  projectId: string,
  { keepsDrafts = false, removedElsewhere }: { keepsDrafts?: boolean; removedElsewhere?: Project } = {},
): void {
  settlePendingProject(projectId)
  if (!keepsDrafts) keepTextOfProject(projectId, removedElsewhere)
  useAppStore.getState().deleteProject(projectId, { alreadyHidden: true, keepsDrafts })
  forgetProjectPanels(projectId)
}

/** Threads that were archived elsewhere leave the screen here, too. */
export function closeThreadPanes(threadIds: readonly string[]): void {
  const shown = shownPanes(useAppStore.getState().view).filter((id) => threadIds.includes(id))
  useAppStore.setState(({ view }) => ({ view: removePanes(view, threadIds) }))
  shown.forEach((id) => appNotices.shownThreadArchived.send(id))
}
