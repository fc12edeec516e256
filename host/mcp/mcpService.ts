import type { McpServerConfig } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import type { SecretStore } from '../secrets/secretStore.ts'
import { createLoopback } from './loopback.ts'
import { offerServers, type OfferedMcpServers } from './offerServers.ts'
import { createSignedInGateway } from './signIn/signedInGateway.ts'
import { createSignIns, type SignIns } from './signIn/signIns.ts'

/** What all of the host needs of MCP servers: agents get them, and plug-ins bring some that ask for a sign-in. */
export type McpService = {
  signIns: SignIns
  /** For an agent that is about to start. */
  offer(servers: readonly McpServerConfig[]): OfferedMcpServers
  /** With the user's sign-in, if the server has one. */
  signedIn(server: McpServerConfig): Promise<McpServerConfig>
  close(): Promise<void>
}

export function createMcpService(parts: { secrets: SecretStore; appVersion: string }): McpService {
  const loopback = createLoopback()
  const signIns = createSignIns({ ...parts, loopback })
  const gateway = createSignedInGateway(loopback, signIns)
  return {
    signIns,
    offer: (servers) => offerServers(servers, signIns, gateway),
    async signedIn(server) {
      const { transport } = server
      if (transport.type === 'stdio' || !signIns.isSignedIn(transport)) return server
      return { ...server, transport: await gateway.admit(transport) }
    },
    close: loopback.close,
  }
}
