import type { McpServerConfig } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import type { SecretStore } from '../secrets/secretStore.ts'
import { createMcpApps, type McpApps } from './apps/mcpApps.ts'
import { createServerConnections } from './apps/serverConnections.ts'
import { createLoopback } from './loopback.ts'
import { offerServers, type OfferedMcpServers } from './offerServers.ts'
import { createSignedInGateway } from './signIn/signedInGateway.ts'
import { createSignIns, type SignIns } from './signIn/signIns.ts'
import type { LaunchServer } from './trustedServers.ts'

/** The MCP servers that agents use, including those of plugins, with the user's logins to them. */
export type McpService = {
  signIns: SignIns
  /** Returns the servers for an agent that is about to start. */
  offer(servers: readonly LaunchServer[]): OfferedMcpServers
  /** Returns the server with the user's login, if there is one. */
  signedIn(server: McpServerConfig): Promise<McpServerConfig>
  apps: McpApps
  close(): Promise<void>
}

export function createMcpService(parts: {
  secrets: SecretStore
  appVersion: string
  dataDir: string
}): McpService {
  const loopback = createLoopback()
  const signIns = createSignIns({ ...parts, loopback })
  const gateway = createSignedInGateway(loopback, signIns)
  const isSignedIn = ({ transport }: McpServerConfig) =>
    transport.type !== 'stdio' && signIns.isSignedIn(transport)
  async function signedIn(server: McpServerConfig): Promise<McpServerConfig> {
    const { transport } = server
    if (transport.type === 'stdio' || !isSignedIn(server)) return server
    return { ...server, transport: await gateway.admit(transport) }
  }
  const connections = createServerConnections(parts.appVersion, signedIn)
  return {
    signIns,
    offer: (servers) => offerServers(servers, { ...parts, isSignedIn, signedIn }),
    signedIn,
    apps: createMcpApps(connections),
    async close() {
      await connections.close()
      await loopback.close()
    },
  }
}
