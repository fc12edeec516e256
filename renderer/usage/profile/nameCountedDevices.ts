import type { ProfileDevice } from '../../contracts/records/usage/profile.ts'
import type { RemoteServerStatus } from '../../remote/servers/types.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import type { ProfileStatsSelection } from './loading/useProfileStats.ts'

type Choice = {
  devices: readonly ProfileDevice[]
  currentDeviceId: string | undefined
  remoteStatusByDeviceId: Readonly<Record<string, RemoteServerStatus>>
  selection: ProfileStatsSelection
}

/**
 * Returns the names of the devices whose statistics are shown. Undefined if these are all devices, or only
 * the device on which the app runs. In a browser, even the host counts as another device, so its name is
 * returned.
 */
export function nameCountedDevices({
  devices,
  currentDeviceId,
  remoteStatusByDeviceId,
  selection,
}: Choice): string | undefined {
  const { scope, deviceId = currentDeviceId } = selection
  const isThisDevice = (id: string | undefined) => id === currentDeviceId && !isRemoteHttpWebsocketTransport()
  if (scope === 'device' || devices.length === 1) {
    const device = scope === 'device' ? devices.find(({ id }) => id === deviceId) : devices[0]
    return isThisDevice(device?.id) ? undefined : device?.label
  }
  const counted = devices.filter(({ id }) => (remoteStatusByDeviceId[id] ?? 'online') === 'online')
  return counted.length === devices.length ? undefined : counted.map(({ label }) => label).join(', ')
}
