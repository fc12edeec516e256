import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { UsagePanelScope } from '../reads/useUsagePanelScope.ts'
import { useRemoteUsageHost } from '../snapshots/useRemoteUsageStore.ts'
import { orderUsageProviders, usageRowsFromSnapshots } from '../usageProviders.ts'

export type UsageRow = { id: string; label: string }

/** Returns the providers of the selected machine, in the user's order. */
export function useUsageRows({ effectiveId, server, isBoundHost }: UsagePanelScope): readonly UsageRow[] {
  const { providerOrder, disabledProviders } = useSharedSettingsStore((state) => state.usage)
  const profiles = useSharedSettingsStore((state) => state.agentInstances)
  const { snapshots } = useRemoteUsageHost(effectiveId ?? '')
  const agents = remoteServers(({ runtime }) => runtime[effectiveId ?? '']?.agentStatuses)
  if (effectiveId === undefined) return orderUsageProviders(providerOrder, disabledProviders, profiles)
  const canRead = server?.scopes.includes('session:read')
  const rows = canRead ? usageRowsFromSnapshots(snapshots, providerOrder, agents) : []
  // Hide disabled providers now, because the host's next report, which leaves them out, may take half a
  // minute.
  return isBoundHost ? rows.filter(({ id }) => !disabledProviders.includes(id)) : rows
}
