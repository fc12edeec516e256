import type { ProcedureResult } from '../../../contracts/procedures/catalogue.ts'
import { isReservedMcpServerName } from '../../../contracts/records/extensions/mcpServer.ts'

export type ExternalMcpServerGroup = ProcedureResult<'discoverExternalMcpServers'>['groups'][number]
type DiscoveredMcpServer = ExternalMcpServerGroup['servers'][number]

export type McpImportCandidate = {
  key: string
  providerId: string
  providerLabel: string
  server: DiscoveredMcpServer
  /** The reason why the server can't be selected. */
  disabledReason?:
    | 'reserved'
    | 'existing'
    | 'duplicate'
    | NonNullable<DiscoveredMcpServer['unsupportedReason']>
}

/**
 * Returns every server that was found. If several have the same name, only the first usable one can be
 * selected.
 */
export function buildMcpImportCandidates(
  groups: readonly ExternalMcpServerGroup[],
  destination: readonly { name: string }[],
): McpImportCandidate[] {
  const existing = new Set(destination.map(({ name }) => name.toLowerCase()))
  const taken = new Set<string>()
  function reasonFor({ name, unsupportedReason }: DiscoveredMcpServer): McpImportCandidate['disabledReason'] {
    const key = name.toLowerCase()
    if (isReservedMcpServerName(name)) return 'reserved'
    if (existing.has(key)) return 'existing'
    if (unsupportedReason) return unsupportedReason
    if (taken.has(key)) return 'duplicate'
    taken.add(key)
    return undefined
  }
  return groups.flatMap(({ providerId, providerLabel, servers }) =>
    servers.map((server) => {
      const disabledReason = reasonFor(server)
      const key = JSON.stringify([providerId, server.id])
      return { key, providerId, providerLabel, server, ...(disabledReason && { disabledReason }) }
    }),
  )
}
