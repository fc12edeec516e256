import { selectBrowserBridgeClientServer } from '../../remote/browserClient/selectBoundServer.ts'
import type { RemoteServer, RemoteServersState } from '../../remote/servers/types.ts'

/** Returns the host whose ports are shown when the app runs in a browser. */
export const selectPortsServer = (state: RemoteServersState): RemoteServer | undefined =>
  selectBrowserBridgeClientServer(state) ?? state.servers[0]

export const canForwardPorts = (server: RemoteServer | undefined): server is RemoteServer =>
  server?.scopes.includes('ports:forward') ?? false
