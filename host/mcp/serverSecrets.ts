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
 * The secret values of servers: environment variables, headers, and secret arguments and URL parameters. They
 * are kept in the secret store, and the lists contain masks instead. While that store is locked, the masks
 * stay, and the values aren't lost.
 */

type Server = Pick<McpServerConfig, 'id' | 'transport'>

/**
 * Each list of servers has its own scope in the secret store, because a server that is being moved is briefly
 * in two lists.
 */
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

/**
 * Stores the secrets of a whole list of servers that is about to be saved. Clients only see masks instead of
 * secrets, so a mask in the list keeps the stored value.
 */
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
  // Remove unused secrets only after the list was saved. If that fails, the old list still needs them.
  store.afterCommit(() => secrets.replace(scope, next))
}

export function forgetSecrets(
  { secrets, store }: Pick<HostContext, 'secrets' | 'store'>,
  list: McpServerScope,
) {
  store.afterCommit(() => secrets.replace(secretScopeOf(list), {}))
}

/** Throws if a secret can't be read, so that the server never receives the mask instead. */
export function requireSecrets({ secrets }: HostContext, server: McpServerConfig): McpServerConfig {
  if (!hasMaskedSecrets(server)) return server
  secrets.requireReadable()
  throw new HostError(
    422,
    'mcp_secret_missing',
    `The hidden values of "${server.name}" are no longer stored. Enter them again.`,
  )
}
