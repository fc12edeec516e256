import { isHomeProjectId } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { setOrDrop, withFields } from '../../state/app/recordKeys.ts'
import { remoteServers } from '../servers/state.ts'

/**
 * Caches the threads that `remoteThreadWorkspace` returns, so that an unchanged thread stays the same object.
 */
const filedRows = new WeakMap<Thread, Thread>()

/**
 * Returns the host's thread with the workspace in which this client shows it. For a thread outside any
 * folder, no project determines the workspace, so the user selects it in this client.
 */
export function remoteThreadWorkspace(row: Thread, existing: Thread | undefined): Thread {
  const isHomeThread = isHomeProjectId(row.projectId)
  if (!row.remoteServerId || (!isBrowserHost() && !isHomeThread)) return row
  const { homeThreadWorkspaceIds } = remoteServers.getState()
  const chosen = isHomeThread ? homeThreadWorkspaceIds[row.id] : undefined
  const wanted = chosen ?? existing?.workspaceId
  const { workspaces } = useSharedSettingsStore.getState()
  const workspaceId = workspaces.find(({ id }) => id === wanted)?.id
  if (row.workspaceId === workspaceId) return row
  const filed = filedRows.get(row)
  if (filed && filed.workspaceId === workspaceId) return filed
  const next = withFields(row, { workspaceId })
  filedRows.set(row, next)
  return next
}

/** Stores the workspace that the user selected for a thread outside any folder. The host doesn't store it. */
export function recordHomeThreadWorkspace(
  { id, projectId, remoteServerId }: Pick<Thread, 'id' | 'projectId' | 'remoteServerId'>,
  workspaceId: string | undefined,
): void {
  if (!remoteServerId || !isHomeProjectId(projectId)) return
  remoteServers.setState(({ homeThreadWorkspaceIds }) => ({
    homeThreadWorkspaceIds: setOrDrop(homeThreadWorkspaceIds, id, workspaceId),
  }))
}
