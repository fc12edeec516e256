import type { McpServerConfig } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import { placeIfTrusted } from '../trust/trustedPlace.ts'

/** `namedIn` is the project whose files say how the server starts. */
export type LaunchServer = McpServerConfig & { namedIn?: string | undefined }

/**
 * Leaves out servers of a project whose files the user doesn't trust. A contributor's branch may be checked out
 * there, even if the agent itself works in another worktree.
 */
export async function trustedServers(servers: readonly LaunchServer[]): Promise<LaunchServer[]> {
  const trusted = servers.map(async (server) =>
    server.namedIn === undefined || (await placeIfTrusted(server.namedIn)) ? [server] : [],
  )
  return (await Promise.all(trusted)).flat()
}
