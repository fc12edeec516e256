import type { ProfileDevice } from '../../../contracts/records/usage/profile.ts'
import { stripDesktopLabelPrefix } from '../../../projects/machines/machineLabels.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import type { RemoteServersStore } from '../../../remote/servers/store.ts'
import type { RemoteServerStatus } from '../../../remote/servers/types.ts'

const PREFIX = 'remote:'

/** A paired host as a device of the page, beside those that the window's own host knows. */
export type PairedDevice = {
  connectionKey: string
  device: ProfileDevice
  status: RemoteServerStatus
  canRead: boolean
}

/** The host that the window works with answers as its own device, not as a paired one. */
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

/** The paired host that a device of the page stands for. */
export const connectionKeyOfDevice = (deviceId: string | undefined): string | undefined =>
  deviceId?.startsWith(PREFIX) ? deviceId.slice(PREFIX.length) : undefined
