import type { ProfileDevice } from '../../contracts/records/usage/profile.ts'
import type { RemoteServerStatus } from '../../remote/servers/types.ts'
import type { ProfileStatsSelection } from './loading/useProfileStats.ts'

type Choice = {
  devices: readonly ProfileDevice[]
  currentDeviceId: string | undefined
  remoteStatusByDeviceId: Readonly<Record<string, RemoteServerStatus>>
  selection: ProfileStatsSelection
}

/** The devices whose figures are shown, unless those are all of them or just this one. */
export function nameCountedDevices({
  devices,
  currentDeviceId,
  remoteStatusByDeviceId,
  selection,
}: Choice): string | undefined {
  const { scope, deviceId = currentDeviceId } = selection
  if (scope === 'device')
    return deviceId === currentDeviceId ? undefined : devices.find(({ id }) => id === deviceId)?.label
  const counted = devices.filter(({ id }) => (remoteStatusByDeviceId[id] ?? 'online') === 'online')
  return counted.length === devices.length ? undefined : counted.map(({ label }) => label).join(', ')
}
