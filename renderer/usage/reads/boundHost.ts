import { selectBrowserBridgeClientServer } from '../../remote/browserClient/selectBoundServer.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteServersState } from '../../remote/servers/types.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'

/** The paired host that this window works with as its own; none in a desktop window with a back end. */
export function boundHostKey(state: RemoteServersState = remoteServers.getState()): string | undefined {
  const server = isRemoteHttpWebsocketTransport()
    ? (selectBrowserBridgeClientServer(state) ?? state.servers[0])
    : undefined
  return server && remoteServerConnectionKey(server)
}
