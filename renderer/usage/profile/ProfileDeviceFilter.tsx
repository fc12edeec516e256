/*
 * Offers a menu for viewing the statistics of one device or of all together, with room for another
 * filter and actions beside it. It keeps no state: the marked option is derived from the
 * selection, and a choice is reported as a new selection.
 */
import { Laptop, Layers, Monitor, Server } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ProfileDevice } from '../../contracts/records/usage/profile.ts'
import { t } from '../../frame/text/t.ts'
import type { RemoteServerStatus } from '../../remote/servers/types.ts'
import { deviceStatusHint } from './deviceStatusHint.ts'
import type { ProfileStatsSelection } from './loading/useProfileStats.ts'
import { ProfileFilterMenu } from './ProfileFilterMenu.tsx'

/**
 * Shares the menu's ids with the devices, so no device may have this id.
 */
const ALL = 'all'

type Props = {
  devices: readonly ProfileDevice[]
  currentDeviceId: string | undefined
  remoteStatusByDeviceId?: Readonly<Record<string, RemoteServerStatus>>
  selection: ProfileStatsSelection
  onSelect: (selection: ProfileStatsSelection) => void
  filter?: ReactNode
  actions?: ReactNode
}

export function ProfileDeviceFilter({
  devices,
  currentDeviceId,
  remoteStatusByDeviceId = {},
  selection,
  onSelect,
  filter,
  actions,
}: Props) {
  // The other filters, such as the provider and the window, survive a change of device. The old
  // device id is left out, so that it doesn't linger after choosing all devices.
  const { scope, deviceId, ...kept } = selection
  const options = [
    {
      id: ALL,
      label: t('All devices'),
      icon: <Layers aria-hidden className="size-4" />,
      ...(devices.length > 1 && {
        hint: t('{count, plural, one {# device} other {# devices}}', { count: devices.length }),
      }),
    },
    ...devices.map((device) => {
      // A device without a remote status passes undefined here. An empty result adds no hint to
      // the option.
      const hint = deviceStatusHint(device, remoteStatusByDeviceId[device.id])
      return {
        id: device.id,
        label: device.label,
        icon: <PlatformIcon platform={device.platform} />,
        ...(hint && { hint }),
      }
    }),
  ]
  // If the scope is a device but no id is set, the current device is marked: with
  // `currentDeviceId` m1, the value is m1. If that is missing too, "All devices" is marked.
  return (
    <div className="flex min-w-0 flex-wrap items-center justify-end gap-1">
      <ProfileFilterMenu
        label={t('Devices')}
        value={scope === 'all' ? ALL : (deviceId ?? currentDeviceId ?? ALL)}
        options={options}
        onChange={(id) =>
          onSelect(id === ALL ? { ...kept, scope: 'all' } : { ...kept, scope: 'device', deviceId: id })
        }
      />
      {filter}
      {actions}
    </div>
  )
}

function PlatformIcon({ platform }: { platform: string }) {
  // These are Node's platform names. Any other value, even an unknown one, gets the server icon.
  const Icon = platform === 'darwin' ? Laptop : ['win32', 'linux'].includes(platform) ? Monitor : Server
  return <Icon aria-hidden className="size-4" />
}
