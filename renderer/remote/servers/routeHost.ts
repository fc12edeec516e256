import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import type { RemoteRouteHost } from '../../runtime/routing/routeHost.ts'
import { parseRemoteEntityId, remoteOwnerOf } from '../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { boundHost } from '../browserClient/boundHost.ts'
import { withClient } from '../clients/withClient.ts'

/** Finds the paired host that owns a thread or project, and provides its client. */
export const remoteRouteHost: RemoteRouteHost = {
  resolveThreadOwner(threadId) {
    const thread = useAppStore.getState().threads.find(({ id }) => id === threadId)
    // The thread may not be loaded yet, but its id also contains the host.
    return thread ? remoteOwnerOf(thread) : parseRemoteEntityId(threadId, 'thread')
  },
  resolveProjectOwner(projectId) {
    const project = useAppStore.getState().projects.find(({ id }) => id === projectId)
    return project ? remoteOwnerOf(project) : parseRemoteEntityId(projectId, 'project')
  },
  /**
   * Returns the host for calls that concern no particular thread or project. A page without a back end of its
   * own sends them to the host that the user has chosen.
   */
  resolveDesktopOwner: () => (isRemoteHttpWebsocketTransport() ? boundHost()?.connectionKey : undefined),
  withClient,
  async throughCache(key, procedure, payload, call) {
    if (!/^(?:forge|gh)/.test(procedure) || key !== boundHost()?.connectionKey) return call()
    const { callForgeProcedureCached } = await import('../browserClient/reviewCache.ts')
    return callForgeProcedureCached({ callRemoteProcedure: call }, procedure, payload, key)
  },
}
