/*
 * Lists devices as rows, preceded by notes on platforms that need attention. Pressing a row opens
 * the device for viewing only, while taking control and starting a stopped device go through the
 * row's menu. The actions are handed to the model, and the only state kept here is the place of an
 * open menu, so the rows change when new props arrive. While isBusy is set, the rows and their
 * menu buttons are disabled.
 */
import { Ellipsis, Eye, Hand, type LucideIcon, Play, Plus, Smartphone } from 'lucide-react'
import { useState } from 'react'
import type { DeviceEntry, DevicePlatformStatus } from '../../../contracts/records/hosts/device.ts'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { ContextMenu } from '../../../frame/controls/menu/ContextMenu.tsx'
import type { MenuPosition } from '../../../frame/controls/menu/contextMenuEntry.ts'
import { t } from '../../../frame/text/t.ts'
import type { DeviceWorkspaceModel } from './createDeviceWorkspace.ts'
import { belowEndOf } from './DeviceHeader.tsx'

/**
 * The readOnlyReason takes the place of the introductory sentence above the list.
 */
type Props = {
  devices: readonly DeviceEntry[]
  platforms: readonly DevicePlatformStatus[]
  isBusy: boolean
  readOnlyReason: string | undefined
  model: DeviceWorkspaceModel
}

export function DeviceList({ devices, platforms, isBusy, readOnlyReason, model }: Props) {
  // Keeps the platforms that have something to report: those that aren't ready, and ready ones
  // with a diagnostic. A platform that this host doesn't support is left out even if it has a
  // diagnostic.
  const notes = platforms.filter(
    ({ status, diagnostic }) => status !== 'unsupported_host' && (status !== 'ready' || diagnostic),
  )
  const ios = platforms.find(({ platform }) => platform === 'ios')
  // The strict comparisons keep unknown values from counting. If foldableDeviceExists is
  // undefined, it isn't known whether such a simulator exists, so none is offered for creation.
  // With an entry to create one, the list is shown even without devices. Otherwise an empty list
  // gives way to the notes, and the empty state appears only if there are none of these either.
  const canCreateFoldable = ios?.foldableRuntimeAvailable === true && ios.foldableDeviceExists === false
  return (
    <div className="flex min-h-0 flex-1 flex-col gap-2 overflow-y-auto p-3">
      <p className="text-muted">
        {readOnlyReason ?? t('See what your app looks like on a device, and show it to the agent.')}
      </p>
      {notes.map((note) => (
        <PlatformNote key={note.platform} {...note} />
      ))}
      {devices.length === 0 && !canCreateFoldable ? (
        notes.length === 0 && (
          <EmptyState
            icon={Smartphone}
            title={t('No devices are connected.')}
            description={t('Connect one with a cable, or start an emulator.')}
          />
        )
      ) : (
        <ul className="flex flex-col">
          {canCreateFoldable && (
            <li className={ROW}>
              <RowButton
                icon={Plus}
                name={t('Create a foldable simulator')}
                details={['iOS', t('Foldable')]}
                isBusy={isBusy}
                onPress={() => void model.createFoldable()}
              />
            </li>
          )}
          {devices.map((device) => (
            <DeviceRow key={device.id} device={device} isBusy={isBusy} model={model} />
          ))}
        </ul>
      )}
    </div>
  )
}

/**
 * A ready platform gets a note only because of its diagnostic, since DeviceList filters out the
 * others. If it's also known to have no foldable runtime, the sentence about that replaces the
 * general one. For the other statuses, the missing runtime isn't mentioned.
 */
function PlatformNote({ status, diagnostic, foldableRuntimeAvailable }: DevicePlatformStatus) {
  return (
    <div className="flex flex-col gap-1 rounded-lg border border-border p-3">
      <p>
        {status === 'ready' && foldableRuntimeAvailable === false
          ? t('Xcode has no foldable simulator.')
          : platformText(status)}
      </p>
      {diagnostic && (
        <details className="text-xs text-muted">
          <summary>{t('Details')}</summary>
          <pre className="font-mono whitespace-pre-wrap">{diagnostic}</pre>
        </details>
      )}
    </div>
  )
}

/**
 * There's no default case, so under strict null checks TypeScript reports a newly added status
 * that has no text here.
 */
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
    // DeviceList drops this status before it renders the notes, so the case is there to cover the
    // type.
    case 'unsupported_host':
      return t('Devices are ready.')
  }
}

/**
 * Stands below DeviceList, which uses it, too. This works because the value is read during
 * rendering, after the whole module has run.
 */
const ROW = 'group/device relative flex items-center rounded-md hover:bg-row-hover'

type RowProps = { device: DeviceEntry; isBusy: boolean; model: DeviceWorkspaceModel }

/**
 * Each row has its own menu position, so opening one menu leaves the other rows as they are.
 */
function DeviceRow({ device, isBusy, model }: RowProps) {
  const [menu, setMenu] = useState<MenuPosition>()
  const { name, platform, state, foldable } = device
  // The keys match the ids of the menu items. The row button also uses the view entry, with a
  // non-null assertion, so renaming that key would leave the button without an action.
  const actions: Record<string, () => void> = {
    view: () => void model.open(device, 'view'),
    control: () => void model.open(device, 'control'),
    start: () => void model.start(device),
  }
  return (
    <li className={ROW}>
      <RowButton
        icon={Smartphone}
        name={name}
        details={[
          platform === 'ios' ? 'iOS' : 'Android',
          stateText(state),
          ...(foldable ? [t('Foldable')] : []),
        ]}
        isBusy={isBusy}
        onPress={actions.view!}
      />
      <IconButton
        size="sm"
        label={t('Actions for {name}', { name })}
        isDisabled={isBusy}
        onPress={({ target }) => setMenu(belowEndOf(target))}
      >
        <Ellipsis aria-hidden />
      </IconButton>
      <ContextMenu
        position={menu}
        items={[
          { id: 'view', label: t('View only'), icon: <Eye aria-hidden /> },
          { id: 'control', label: t('View and control'), icon: <Hand aria-hidden /> },
          ...(state === 'stopped' ? [{ id: 'start', label: t('Start'), icon: <Play aria-hidden /> }] : []),
        ]}
        onAction={(id) => actions[id]?.()}
        onClose={() => setMenu(undefined)}
      />
    </li>
  )
}

/**
 * Joins the details into one line: a running foldable Android device reads "Android · Running ·
 * Foldable". A long name is cut off in the row, and the title attribute still gives it in full.
 */
function RowButton(props: {
  icon: LucideIcon
  name: string
  details: readonly string[]
  isBusy: boolean
  onPress: () => void
}) {
  const { icon: Icon, name, details, isBusy, onPress } = props
  return (
    <button
      type="button"
      title={name}
      disabled={isBusy}
      className="flex min-h-10 min-w-0 flex-1 items-center gap-3 rounded-md px-2 py-1 text-start outline-focus focus-visible:outline-2 disabled:opacity-45"
      onClick={onPress}
    >
      <Icon aria-hidden className="size-4 shrink-0" />
      <span className="flex min-w-0 flex-col">
        <span className="truncate">{name}</span>
        <span className="text-xs text-muted">{details.join(' · ')}</span>
      </span>
    </button>
  )
}

/**
 * Any state other than running or starting reads as stopped. The menu entry for starting a device
 * compares with 'stopped' itself, so a device that is already starting doesn't offer it.
 */
const stateText = (state: DeviceEntry['state']): string =>
  state === 'running' ? t('Running') : state === 'starting' ? t('Starting') : t('Stopped')
