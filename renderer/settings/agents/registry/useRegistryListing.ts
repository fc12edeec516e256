import { useEffect, useState } from 'react'
import {
  listAcpRegistryCached,
  clearAcpRegistryCache,
} from '../../../agents/updates/listAcpRegistryCached.ts'
import type { AcpRegistryAgent } from '../../../contracts/records/agents/acpRegistry.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import type { MachineHost } from '../host/useMachineHost.ts'

type Listing = { agents: readonly AcpRegistryAgent[]; error?: string | undefined }

/**
 * Returns the registry's agents for the machine's host. Undefined before the first answer. A failed reload
 * keeps the previous list.
 */
export function useRegistryListing({ client, isOnline }: MachineHost, isWanted = true) {
  const [listings, setListings] = useState<Readonly<Record<string, Listing>>>({})
  useEffect(() => {
    if (isOnline && isWanted) void read(client.key, client.connectionKey, setListings)
  }, [client, isOnline, isWanted])
  return {
    listing: listings[client.key],
    reload() {
      clearAcpRegistryCache()
      return read(client.key, client.connectionKey, setListings)
    },
  }
}

async function read(
  key: string,
  hostId: string | undefined,
  set: (change: (known: Record<string, Listing>) => Record<string, Listing>) => void,
) {
  try {
    const { agents } = await listAcpRegistryCached(hostId)
    set((known) => ({ ...known, [key]: { agents } }))
  } catch (error) {
    set((known) => ({
      ...known,
      [key]: { agents: known[key]?.agents ?? [], error: translateErrorMessage(error) },
    }))
  }
}
