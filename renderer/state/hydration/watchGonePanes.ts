import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import {
  managedRootCatalogStatus,
  subscribeManagedRootCatalogStatus,
} from '../../remote/catalog/managedRootStatus.ts'
import { getManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'
import { isRemoteEntityId } from '../../runtime/values/remoteIds.ts'
import { giveBackForgottenLaunches } from '../../threads/history/remote/failLostLaunches.ts'
import { useAppStore } from '../app/store.ts'
import { getDraftPaneProjectId, isDraftPaneId } from '../drafts/draftPaneId.ts'
import { projectsById, threadsById } from '../selectors/records.ts'
import { removePanes, shownPanes } from '../view/viewPanes.ts'

/**
 * Closes panes whose thread or project was deleted while the window was closed. The window itself stores
 * which panes are open, so a deletion on the host doesn't close them. Returns a function that stops this.
 */
export function watchGonePanes(): () => void {
  const check = () => {
    if (managedRootCatalogStatus().status === 'ready') ignoreFailure(closeGonePanes())
  }
  check()
  return subscribeManagedRootCatalogStatus(check)
}

async function closeGonePanes(): Promise<void> {
  // If the window was closed before the host had a new thread, this replaces the thread's pane with the project's
  // draft, which gets the text of the first message. If that fails, the draft still offers the text.
  await giveBackForgottenLaunches().catch(() => undefined)
  const host = getManagedLoopbackHost()
  const { view, projects, threads } = useAppStore.getState()
  const idOf = (paneId: string) => getDraftPaneProjectId(paneId) ?? paneId
  const unknown = shownPanes(view).filter((paneId) => {
    const id = idOf(paneId)
    if (isDraftPaneId(paneId)) return !isRemoteEntityId(id, 'project') && !projectsById(projects).has(id)
    return !isRemoteEntityId(id, 'thread') && !threadsById(threads).has(id)
  })
  if (!host || unknown.length === 0) return
  // Only the first page of each list is loaded, so ask the host about missing ids.
  const { existingThreadIds, existingProjectIds } = await host.client.boundedCatalogMembership({
    threadIds: unknown.filter((paneId) => !isDraftPaneId(paneId)),
    projectIds: [...new Set(unknown.filter(isDraftPaneId).map(idOf))],
  })
  const existing = new Set([...existingThreadIds, ...existingProjectIds])
  const gone = unknown.filter((paneId) => !existing.has(idOf(paneId)))
  useAppStore.setState((state) => ({ view: removePanes(state.view, gone) }))
}
