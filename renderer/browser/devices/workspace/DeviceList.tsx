import { Ellipsis, Eye, Hand, Smartphone } from 'lucide-react'
import { useState } from 'react'
import type {
  DeviceAccess,
  DeviceEntry,
  DevicePlatformStatus,
} from '../../../contracts/records/hosts/device.ts'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { ContextMenu } from '../../../frame/controls/menu/ContextMenu.tsx'
import type { MenuPosition } from '../../../frame/controls/menu/contextMenuEntry.ts'
import { t } from '../../../frame/text/t.ts'

type Open = (device: DeviceEntry, access: DeviceAccess) => void
type Props = {
  devices: readonly DeviceEntry[]
  platforms: readonly DevicePlatformStatus[]
  isBusy: boolean
  onOpen: Open
}

export function DeviceList({ devices, platforms, isBusy, onOpen }: Props) {
  const notes = platforms.filter(
    ({ status, diagnostic }) => status !== 'unsupported_host' && (status !== 'ready' || diagnostic),
  )
  return (
    <div className="flex min-h-0 flex-1 flex-col gap-2 overflow-y-auto p-3">
      <p className="text-muted">{t('See what your app looks like on a device, and show it to the agent.')}</p>
      {notes.map((note) => (
        <PlatformNote key={note.platform} {...note} />
      ))}
      {devices.length === 0 ? (
        notes.length === 0 && (
          <EmptyState
            icon={Smartphone}
            title={t('No device is connected.')}
            description={t('Connect one by cable, or start an emulator.')}
          />
        )
      ) : (
        <ul className="flex flex-col">
          {devices.map((device) => (
            <DeviceRow key={device.id} device={device} isBusy={isBusy} onOpen={onOpen} />
          ))}
        </ul>
      )}
    </div>
  )
}

function PlatformNote({ status, diagnostic }: DevicePlatformStatus) {
  return (
    <div className="flex flex-col gap-1 rounded-lg border border-border p-3">
      <p>{platformText(status)}</p>
      {diagnostic && (
        <details className="text-xs text-muted">
          <summary>{t('Details')}</summary>
          <pre className="font-mono whitespace-pre-wrap">{diagnostic}</pre>
        </details>
      )}
    </div>
  )
}

function platformText(status: DevicePlatformStatus['status']): string {
  switch (status) {
    case 'missing_sdk':
      return t('Android devices need the Android platform tools. Install them, so that adb is on your PATH.')
    case 'missing_xcode':
      return t('iOS simulators need Xcode.')
    case 'missing_idb':
      return t('iOS simulators need the idb tool.')
    case 'unavailable':
      return t("Devices can't be used at the moment.")
    case 'ready':
    case 'unsupported_host':
      return t('Devices are ready.')
  }
}

function DeviceRow({ device, isBusy, onOpen }: { device: DeviceEntry; isBusy: boolean; onOpen: Open }) {
  const [menu, setMenu] = useState<MenuPosition>()
  const { name, platform, state } = device
  const details = [platform === 'ios' ? 'iOS' : 'Android', stateText(state)].join(' · ')
  return (
    <li className="group/device relative flex items-center rounded-md hover:bg-row-hover">
      <button
        type="button"
        title={name}
        disabled={isBusy}
        className="flex min-h-10 min-w-0 flex-1 items-center gap-3 rounded-md px-2 py-1 text-start outline-focus focus-visible:outline-2 disabled:opacity-45"
        onClick={() => onOpen(device, 'view')}
      >
        <Smartphone aria-hidden className="size-4 shrink-0" />
        <span className="flex min-w-0 flex-col">
          <span className="truncate">{name}</span>
          <span className="text-xs text-muted">{details}</span>
        </span>
      </button>
      <IconButton
        size="sm"
        label={t('Actions for {name}', { name })}
        isDisabled={isBusy}
        onPress={({ target }) => {
          const { right, bottom } = target.getBoundingClientRect()
          setMenu({ x: right - 180, y: bottom + 4 })
        }}
      >
        <Ellipsis aria-hidden />
      </IconButton>
      <ContextMenu
        position={menu}
        items={[
          { id: 'view', label: t('Look at it'), icon: <Eye aria-hidden /> },
          { id: 'control', label: t('Use it'), icon: <Hand aria-hidden /> },
        ]}
        onAction={(access) => onOpen(device, access === 'control' ? 'control' : 'view')}
        onClose={() => setMenu(undefined)}
      />
    </li>
  )
}

const stateText = (state: DeviceEntry['state']): string =>
  state === 'running' ? t('Running') : state === 'starting' ? t('Starting') : t('Stopped')
