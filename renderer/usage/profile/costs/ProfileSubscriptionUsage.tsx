/*
 * Chooses which usage snapshots belong to the selected device, narrows them to the selected
 * provider and passes them on with a label for each provider. The snapshots come from this
 * window's own store or from a paired host, never from both.
 */
import { useHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { useProviderUsageHydration } from '../../reads/localUsage.ts'
import { useRemoteHostUsage } from '../../reads/useRemoteHostUsage.ts'
import { useProviderUsageStore } from '../../snapshots/useProviderUsageStore.ts'
import { resolveUsageProviderId, usageProviderEntries, usageRowsFromSnapshots } from '../../usageProviders.ts'
import { connectionKeyOfDevice } from '../loading/profileDevices.ts'
import type { ProfileStatsSelection } from '../loading/useProfileStats.ts'
import { AccountBillingCycles } from './AccountBillingCycles.tsx'

type Props = { selection: ProfileStatsSelection; currentDeviceId: string | undefined }

/**
 * Shows the billing cycles of the accounts on the selected device. If all devices are selected, shows those
 * of this window's own host.
 */
export function ProfileSubscriptionUsage({ selection, currentDeviceId }: Props) {
  const { scope, deviceId, provider } = selection
  const pairedKey = scope === 'device' ? connectionKeyOfDevice(deviceId) : undefined
  // A known device that is neither this one nor paired has no source to read from. While the
  // current device id is still unknown, the selection counts as this device.
  const isOtherDevice =
    scope === 'device' &&
    !pairedKey &&
    deviceId !== undefined &&
    currentDeviceId !== undefined &&
    deviceId !== currentDeviceId
  const profiles = useSharedSettingsStore((state) => state.agentInstances)
  const own = useProviderUsageStore(({ snapshots }) => snapshots)
  // Hooks have to run on every render, so they come before the early return. The conditions switch
  // off the source that isn't needed.
  useProviderUsageHydration(!pairedKey && !isOtherDevice)
  const paired = useRemoteHostUsage(pairedKey ?? '', { autoRead: pairedKey !== undefined })
  const agents = useHostAgentStatusLists(pairedKey)
  if (isOtherDevice) return null

  // A paired host that can't be read gives an empty list, not the snapshots of this window.
  const known = pairedKey ? (paired.canRead ? paired.usage.snapshots : []) : Object.values(own)
  const usageId = provider && resolveUsageProviderId(provider, undefined, pairedKey ? undefined : profiles)
  const snapshots = usageId ? known.filter(({ providerId }) => providerId === usageId) : known
  // The configured profiles apply only to the own host. They come last because later entries win
  // in the map below, so their labels replace those from the snapshots.
  const rows = [
    ...usageRowsFromSnapshots(snapshots, [], agents),
    ...(pairedKey ? [] : usageProviderEntries(profiles)),
  ]
  const labels = new Map(rows.map(({ id, label }) => [id, label]))
  return <AccountBillingCycles snapshots={snapshots} providerLabels={labels} />
}
