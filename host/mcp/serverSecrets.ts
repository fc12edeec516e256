import {
  hasMaskedSecrets,
  mapMcpSecrets,
  MCP_SECRET_MASK,
} from '../../renderer/contracts/records/extensions/mcpSecrets.ts'
import type { McpServerConfig } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import type { McpServerScope } from '../../renderer/contracts/records/extensions/mcpSettings.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'

/*
 * The values of servers' variables, headers and secret arguments. They stand in the store for secrets, and the lists hold
 * masks in their place. While that store is locked, a mask stays one: its value is still there, and nobody can tell it.
 */

type Server = Pick<McpServerConfig, 'id' | 'transport'>

/** By list, since a server that moves stands in two for a moment. */
const secretScopeOf = (list: McpServerScope) =>
  list.kind === 'global' ? 'mcp-servers' : `mcp-servers:${list.projectId}`

const keyOf = ({ id }: Server, name: string) => JSON.stringify([id, name])

export function withSecrets<T extends Server>(
  { secrets }: HostContext,
  list: McpServerScope,
  servers: readonly T[],
): T[] {
  if (!servers.some(hasMaskedSecrets)) return [...servers]
  const known = secrets.read(secretScopeOf(list))
  return servers.map((server) => ({
    ...server,
    transport: mapMcpSecrets(server.transport, (value, name) =>
      value === MCP_SECRET_MASK ? (known[keyOf(server, name)] ?? value) : value,
    ),
  }))
}

/** Keeps the secrets of what is about to be the whole list. A mask in it keeps the value that it stands for. */
export function keepSecrets(
  { secrets, store }: HostContext,
  list: McpServerScope,
  servers: readonly Server[],
) {
  const scope = secretScopeOf(list)
  const before = secrets.read(scope)
  const next: Record<string, string> = {}
  for (const server of servers)
    mapMcpSecrets(server.transport, (value, name) => {
      const key = keyOf(server, name)
      const kept = value === MCP_SECRET_MASK ? before[key] : value
      if (kept) next[key] = kept
      return value
    })
  secrets.replace(scope, { ...before, ...next })
  // The list may still fail to be written, and then needs those that it had.
  store.afterCommit(() => secrets.replace(scope, next))
}

export function forgetSecrets(
  { secrets, store }: Pick<HostContext, 'secrets' | 'store'>,
  list: McpServerScope,
) {
  store.afterCommit(() => secrets.replace(secretScopeOf(list), {}))
}

/** For whoever is about to reach the server: it must not get a mask as its key. */
export function requireSecrets({ secrets }: HostContext, server: McpServerConfig): McpServerConfig {
  if (!hasMaskedSecrets(server)) return server
  secrets.requireReadable()
  throw new HostError(
    422,
    'mcp_secret_missing',
    `The hidden values of "${server.name}" are no longer stored. Enter them again.`,
  )
}
