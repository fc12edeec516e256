import type { AcpRegistryIndex } from '../../contracts/records/agents/acpRegistry.ts'
import { callHostByKey } from '../../remote/clients/callHostByKey.ts'

const KEPT_MS = 300_000

const listings = new Map<string | undefined, { askedAt: number; listing: Promise<AcpRegistryIndex> }>()

/**
 * Reads the registry of agents through a host. The answer is cached for a few minutes, but failures aren't.
 */
export function listAcpRegistryCached(hostId: string | undefined): Promise<AcpRegistryIndex> {
  const kept = listings.get(hostId)
  if (kept && Date.now() - kept.askedAt < KEPT_MS) return kept.listing
  const listing = callHostByKey(hostId, 'listAcpRegistry', {})
  listings.set(hostId, { askedAt: Date.now(), listing })
  listing.catch(() => listings.get(hostId)?.listing === listing && listings.delete(hostId))
  return listing
}

export function clearAcpRegistryCache(): void {
  listings.clear()
}
