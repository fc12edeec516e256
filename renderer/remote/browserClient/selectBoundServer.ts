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

/** The host that a page in a browser works with unless it has one already: the user's choice, or the one it came from. */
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
    // The newest pairing comes last: a machine that was set up anew is another host at the same address.
    usable.findLast(({ endpoint }) => endpoint === pageOrigin) ??
    usable.find(isOnline) ??
    usable[0]
  )
}

export function isDesktopOnline({ servers, runtime }: State, desktopId: string): boolean {
  const server = findNamed(servers, desktopId)
  return server !== undefined && runtime[remoteServerConnectionKey(server)]?.status === 'online'
}

/** Makes the page work with this host from now on. */
export function selectBrowserBridgeDesktop(desktopId: string): void {
  remoteServers.setState({ chosenDesktopId: desktopId })
}

/**
 * The host that the page is, or should be, bound to. One that it worked with stays when it goes offline: its
 * conversations are on the screen. One that was only remembered gives way to a host that answers.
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

/** Whether this window has a browser to show: its own machine's, or a picture of its host's. */
export function selectBrowserPanelAvailable(state: State): boolean {
  if (hasClientCapability('nativeBrowserWebContents')) return true
  return selectBrowserBridgeClientServer(state)?.hostCapabilities?.browserPanel === true
}

/** Several machines may have one `desktopId`: the key of the connection counts first. */
function findNamed(servers: readonly RemoteServer[], id: string | null): RemoteServer | undefined {
  if (id === null) return undefined
  return findRemoteServer({ servers }, id) ?? servers.find(({ desktopId }) => desktopId === id)
}
