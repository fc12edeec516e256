import type { ProfileDevice } from '../../../contracts/records/usage/profile.ts'
import { stripDesktopLabelPrefix } from '../../../projects/machines/machineLabels.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import type { RemoteServersStore } from '../../../remote/servers/store.ts'
import type { RemoteServerStatus } from '../../../remote/servers/types.ts'

const PREFIX = 'remote:'

/** A paired host, shown as a device beside those that the window's own host reports. */
export type PairedDevice = {
  connectionKey: string
  device: ProfileDevice
  status: RemoteServerStatus
  canRead: boolean
}

/** Returns the paired hosts as devices. Leaves out the window's own host, which already reports itself. */
export function buildRemoteProfileDevices(
  servers: RemoteServersStore['servers'],
  statuses: Readonly<Record<string, PairedDevice['status'] | undefined>>,
  own: RemoteServersStore['servers'][number] | undefined,
): PairedDevice[] {
  const ownKey = own && remoteServerConnectionKey(own)
  return servers.flatMap((server) => {
    const connectionKey = remoteServerConnectionKey(server)
    if (connectionKey === ownKey) return []
    const label = stripDesktopLabelPrefix(server.label)
    const device = { id: PREFIX + connectionKey, label, platform: server.platform ?? 'linux' }
    const status = statuses[connectionKey] ?? 'offline'
    return [{ connectionKey, device, status, canRead: server.scopes.includes('session:read') }]
  })
}

/** Returns the connection key of a device that is a paired host. */
export const connectionKeyOfDevice = (deviceId: string | undefined): string | undefined =>
  deviceId?.startsWith(PREFIX) ? deviceId.slice(PREFIX.length) : undefined
