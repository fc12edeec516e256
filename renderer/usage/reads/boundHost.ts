import { selectBrowserBridgeClientServer } from '../../remote/browserClient/selectBoundServer.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteServersState } from '../../remote/servers/types.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'

/**
 * Returns the key of the paired host that this window uses as its own. Undefined in the desktop app with its
 * own host.
 */
export function boundHostKey(state: RemoteServersState = remoteServers.getState()): string | undefined {
  const server = isRemoteHttpWebsocketTransport()
    ? (selectBrowserBridgeClientServer(state) ?? state.servers[0])
    : undefined
  return server && remoteServerConnectionKey(server)
}
