import { t } from '../frame/text/t.ts'
import { remoteServerConnectionKey } from '../remote/servers/remoteServerConnectionKey.ts'
import type { RemoteServer, RemoteServersState } from '../remote/servers/types.ts'
import type { EnvironmentParentRef } from '../runtime/managed/authority.ts'

type ManagedParent = Extract<EnvironmentParentRef, { kind: 'managed' }>

/*
 * Some machines ("environments") are reached through the back end of this desktop window. If the back end
 * stops or is replaced, the connections to them are closed. Once it is ready, they are opened again.
 */

let isWatching = false
let lastParent: ManagedParent | undefined

/**
 * Whenever the state of the window's back end changes, connects or disconnects the machines that are reached
 * through it.
 */
export async function watchManagedAuthority(): Promise<void> {
  if (isWatching) return
  isWatching = true
  const { subscribeManagedAuthorityStatus } = await import('../runtime/managed/authority.ts')
  subscribeManagedAuthorityStatus(() => {
    // Failures can be ignored: the next status change runs this again, and the connections are also retried
    // automatically.
    syncManagedEnvironmentServers().catch(() => undefined)
  })
}

/**
 * Connects the machines that are reached through the back end of this window, or disconnects them if that
 * back end isn't ready.
 */
export async function syncManagedEnvironmentServers(): Promise<void> {
  const [{ useRemoteServersStore }, { getManagedAuthorityStatus }, { disposeEnvironmentSessionsOf }] =
    await Promise.all([
      import('../remote/servers/store.ts'),
      import('../runtime/managed/authority.ts'),
      import('../remote/environments/sessions.ts'),
    ])
  const status = getManagedAuthorityStatus()
  const parent = status.status === 'ready' ? status.authority.ref : undefined
  const formerParent = lastParent
  lastParent = parent

  if (formerParent && formerParent.hostDesktopId !== parent?.hostDesktopId) {
    disposeEnvironmentSessionsOf(formerParent)
    const { servers, runtime } = useRemoteServersStore.getState()
    const offline = markOffline(runtime, serversBelow(servers, formerParent))
    if (offline !== runtime) useRemoteServersStore.setState({ runtime: offline })
  }
  if (!parent || parent.hostDesktopId === formerParent?.hostDesktopId) return
  const { servers, reconnectServer } = useRemoteServersStore.getState()
  for (const server of serversBelow(servers, parent)) {
    // A failure can be ignored, because the store keeps retrying.
    reconnectServer(remoteServerConnectionKey(server)).catch(() => undefined)
  }
}

const serversBelow = (servers: readonly RemoteServer[], { hostDesktopId }: ManagedParent) =>
  servers.filter(
    ({ transport }) =>
      transport?.kind === 'environment' &&
      transport.parent?.kind === 'managed' &&
      transport.parent.hostDesktopId === hostDesktopId,
  )

/** Marks connected servers as offline. Returns the same record if there are none. */
function markOffline(
  runtime: RemoteServersState['runtime'],
  servers: readonly RemoteServer[],
): RemoteServersState['runtime'] {
  const message = t("The host that this environment belongs to isn't available.")
  const changed = servers.flatMap((server) => {
    const connectionKey = remoteServerConnectionKey(server)
    const entry = runtime[connectionKey]
    const isConnected = entry?.status === 'online' || entry?.status === 'connecting'
    return isConnected ? [[connectionKey, { ...entry, status: 'offline' as const, message }] as const] : []
  })
  return changed.length > 0 ? { ...runtime, ...Object.fromEntries(changed) } : runtime
}
