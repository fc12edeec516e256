import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { findRemoteServer, remoteServerConnectionKey } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServer, RemoteServersState } from '../servers/types.ts'
import { boundServerChoice, readBindingRecord } from './boundServerChoice.ts'

type State = Pick<RemoteServersState, 'servers' | 'runtime' | 'chosenDesktopId'>

export function hasUsableCredentials({
  endpoint,
  accessToken,
  isRefused = false,
}: Pick<RemoteServer, 'endpoint' | 'accessToken' | 'isRefused'>): boolean {
  return endpoint !== '' && accessToken !== '' && !isRefused
}

/**
 * Returns the default host for a page in a browser: the user's choice, or else the host that served the page.
 */
export function selectBrowserBridgeServer({
  servers,
  runtime,
  chosenDesktopId,
}: State): RemoteServer | undefined {
  const usable = servers.filter(hasUsableCredentials)
  const isOnline = (server: RemoteServer) => runtime[remoteServerConnectionKey(server)]?.status === 'online'
  const pageOrigin = globalThis.location?.origin
  return (
    findNamed(usable, chosenDesktopId) ??
    // If a machine was set up again, two hosts have the same address. Use the latest pairing, which comes
    // last.
    usable.findLast(({ endpoint }) => endpoint === pageOrigin) ??
    usable.find(isOnline) ??
    usable[0]
  )
}

export function isDesktopOnline({ servers, runtime }: State, desktopId: string): boolean {
  const server = findNamed(servers, desktopId)
  return server !== undefined && runtime[remoteServerConnectionKey(server)]?.status === 'online'
}

/** Makes the page use this host. */
export function selectBrowserBridgeDesktop(desktopId: string): void {
  remoteServers.setState({ chosenDesktopId: desktopId })
}

/**
 * Returns the host that the page should use. The page keeps a host that goes offline, because its
 * conversations are on screen. A host that is only remembered from before a reload is used only if it is
 * online, otherwise the default one.
 */
export function selectBrowserBridgeClientServer(state: State): RemoteServer | undefined {
  const { connectionKey, hasBeenOnline } = boundServerChoice
  const standard = selectBrowserBridgeServer(state)
  if (standard && standard === findNamed(state.servers, state.chosenDesktopId)) return standard
  const record = connectionKey === undefined ? readBindingRecord() : undefined
  const candidate = state.servers.filter(hasUsableCredentials).find((server) => {
    const key = remoteServerConnectionKey(server)
    if (connectionKey !== undefined) return key === connectionKey
    const { desktopId, endpoint } = server
    return record?.connectionKey === key && record.desktopId === desktopId && record.endpoint === endpoint
  })
  if (!candidate) return standard
  const isOnline = state.runtime[remoteServerConnectionKey(candidate)]?.status === 'online'
  return hasBeenOnline || isOnline || !standard ? candidate : standard
}

/**
 * Whether this window can show a browser: either the desktop app's own, or a live view of the one on its
 * host.
 */
export function selectBrowserPanelAvailable(state: State): boolean {
  if (hasClientCapability('nativeBrowserWebContents')) return true
  return selectBrowserBridgeClientServer(state)?.hostCapabilities?.browserPanel === true
}

/** Finds a server by its connection key first, since several machines may have the same `desktopId`. */
function findNamed(servers: readonly RemoteServer[], id: string | null): RemoteServer | undefined {
  if (id === null) return undefined
  return findRemoteServer({ servers }, id) ?? servers.find(({ desktopId }) => desktopId === id)
}
