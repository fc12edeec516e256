import { noteAgentStatuses } from '../../agents/statuses/applyAgentStatusEvent.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { DEFAULT_HOST_CAPABILITIES } from '../../contracts/records/hosts/hostCapabilities.ts'
import type { HostSocketClientMessage } from '../../contracts/wire/frames.ts'
import { getClientRuntime, updateHostCapabilities } from '../../runtime/clientRuntime.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { connectionGeneration } from '../../runtime/connections/connectionGeneration.ts'
import {
  hostSocketChanged,
  isConnectionLive,
  liveHostConnection,
  type HostSocket,
} from '../../runtime/connections/hostEventSocketRegistry.ts'
import { setLocalContentUrlResolver } from '../../state/drafts/attachmentPreviews.ts'
import { setBrowserMirrorSender } from '../../browser/tabs/useBrowserMirrorStore.ts'
import { useBrowserTabsStore } from '../../browser/tabs/useBrowserTabsStore.ts'
import { clientForServer } from '../clients/clientFor.ts'
import { environmentSessions } from '../clients/environmentClients.ts'
import { hostImagesOf } from '../clients/hostImages.ts'
import { remoteServerConnectionKey } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteAgentStatuses, RemoteServer, RemoteServersState } from '../servers/types.ts'
import {
  boundHost,
  remoteBridgeLocalImageUrl,
  resolveRemoteBridgeLocalImagePath,
  setRemoteBridgeClient,
} from './boundHost.ts'
import { boundServerChoice, writeBindingRecord } from './boundServerChoice.ts'
import { selectBrowserBridgeClientServer } from './selectBoundServer.ts'
import { refreshDesktopSettings, resetDesktopSettings } from './settingsMirror.ts'

/**
 * The address, token, platform and version of the host for which the page was last set up. If any of them
 * changes, the page is set up again.
 */
let signature: string | undefined
/**
 * Identifies the connection over which the host's settings were last requested. They are requested again over
 * each new connection.
 */
let settingsAskedIn: number | undefined
let mirrorSocket: HostSocket | undefined

/**
 * Chooses one of the paired hosts as the one that a page in a browser uses. Runs as long as the page is open.
 */
export function startRemoteBridgeBinding(): void {
  const sync = () => syncRemoteBridgeBinding(remoteServers.getState())
  remoteServers.subscribe(sync)
  hostSocketChanged.listen(sync)
  sync()
  // Other clients can change the host's settings as well, so read them when the user returns.
  document.addEventListener('visibilitychange', () => {
    const client = boundHost()?.client
    if (client && !document.hidden) ignoreFailure(readSettings(client))
  })
}

/**
 * Switches the page to another host if necessary. This runs after every change to the paired hosts, so it is
 * cheap if nothing relevant changed.
 */
export function syncRemoteBridgeBinding(state: RemoteServersState): void {
  const server = selectBrowserBridgeClientServer(state)
  const capabilities = server?.hostCapabilities ?? DEFAULT_HOST_CAPABILITIES
  if (!isSameData(getClientRuntime().hostCapabilities, capabilities)) updateHostCapabilities(capabilities)
  if (!server) return unbind()
  const key = remoteServerConnectionKey(server)
  const host = state.runtime[key]
  syncMirror(key)
  const previousKey = boundServerChoice.connectionKey
  if (previousKey !== key) boundServerChoice.hasBeenOnline = false
  boundServerChoice.connectionKey = key
  if (host?.status === 'online') boundServerChoice.hasBeenOnline = true
  if (host?.agentStatuses) showAgents(host.agentStatuses)

  const { endpoint, accessToken, platform, appVersion } = server
  const next = [key, endpoint, accessToken, platform, appVersion].join('\0')
  if (next === signature) return readSettingsOnceConnected(key)
  signature = next
  writeBindingRecord({ connectionKey: key, desktopId: server.desktopId, endpoint })
  bind(server, previousKey !== undefined && previousKey !== key)
}

function bind(server: RemoteServer, isOtherHost: boolean): void {
  if (server.transport?.kind === 'environment' && !environmentSessions.sessionFor(server)) {
    signature = undefined // Retry on the next change, when the session may exist.
    return setBinding(undefined)
  }
  const key = remoteServerConnectionKey(server)
  const client = clientForServer(server)
  const { platform, appVersion } = server
  setBinding({ client, connectionKey: key, platform, appVersion, images: hostImagesOf(key) })
  resetDesktopSettings({ isOtherHost })
  settingsAskedIn = isConnectionLive(key) ? connectionGeneration(key) : undefined
  const boundAs = signature
  ignoreFailure(
    readSettings(client).catch(() => {
      if (signature === boundAs) resetDesktopSettings()
    }),
  )
}

/**
 * Reads the host's settings again after each reconnect, because notices about changes may have been missed,
 * and the user's own changes may still have to be sent.
 */
function readSettingsOnceConnected(connectionKey: string): void {
  const client = boundHost()?.client
  const generation = connectionGeneration(connectionKey)
  if (!client || generation === settingsAskedIn || !isConnectionLive(connectionKey)) return
  settingsAskedIn = generation
  ignoreFailure(readSettings(client))
}

function readSettings(client: RemoteHostClient): Promise<void> {
  const boundAs = signature
  return refreshDesktopSettings(client, () => signature === boundAs)
}

function unbind(): void {
  if (signature === undefined && !boundHost()) return
  signature = undefined
  boundServerChoice.connectionKey = undefined
  boundServerChoice.hasBeenOnline = false
  mirrorSocket = undefined
  setBrowserMirrorSender(undefined, undefined)
  setBinding(undefined)
  resetDesktopSettings({ isOtherHost: true })
  showAgents(noAgents)
}

function setBinding(next: Parameters<typeof setRemoteBridgeClient>[0]): void {
  // Keep the list of browser tabs if the host is still the same, for example after a token refresh. The host
  // only sends the list when it changes, so a deleted one would stay missing.
  if (next?.connectionKey !== boundHost()?.connectionKey) useBrowserTabsStore.getState().resetOwner()
  setRemoteBridgeClient(next)
  setLocalContentUrlResolver(next ? localContentUrl : null)
}

const noAgents: RemoteAgentStatuses = { windows: [], wsl: [] }
let shownAgents = noAgents

function showAgents(statuses: RemoteAgentStatuses): void {
  if (statuses === shownAgents) return
  shownAgents = statuses
  noteAgentStatuses(statuses)
}

/**
 * Converts the URL of a file on the host's machine, which the page can't load directly, to one that the host
 * serves.
 */
function localContentUrl(address: string): string {
  try {
    return remoteBridgeLocalImageUrl(resolveRemoteBridgeLocalImagePath(address)) || address
  } catch {
    return address
  }
}

/** Connects this page's live view of the host's browser to the host's current socket. */
function syncMirror(connectionKey: string): void {
  const socket = liveHostConnection(connectionKey)?.socket
  if (socket === mirrorSocket) return
  mirrorSocket = socket
  const send = (message: HostSocketClientMessage) => {
    if (!socket || liveHostConnection(connectionKey)?.socket !== socket) return false
    try {
      socket.send(JSON.stringify(message))
      return true
    } catch {
      return false // The socket has just closed.
    }
  }
  setBrowserMirrorSender(connectionKey, socket && send)
}
