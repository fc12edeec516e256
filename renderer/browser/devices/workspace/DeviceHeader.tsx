/*
 * Builds the parts of the workspace's header: a title with the access and picture status, and the
 * actions beside it. Both read the same model store, while the live view supplies the error, the
 * state and the retry function of the running picture. Without a session, what remains is a
 * general title and a button that searches again. Some actions call the model directly, and others
 * only change a value in the store, such as the choice of still images or the request to switch
 * off.
 */
import {
  AppWindow,
  Camera,
  Ellipsis,
  Eye,
  Hand,
  Power,
  RefreshCw,
  ScanText,
  SlidersHorizontal,
  Unplug,
  Video,
} from 'lucide-react'
import { useState } from 'react'
import { useStore } from 'zustand'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { ContextMenu } from '../../../frame/controls/menu/ContextMenu.tsx'
import type { ContextMenuItem, MenuPosition } from '../../../frame/controls/menu/contextMenuEntry.ts'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import { type DeviceWorkspaceModel, offersControl } from './createDeviceWorkspace.ts'
import type { LiveView } from './liveView.ts'

type Badge = 'live' | 'unavailable' | 'reconnecting' | 'connecting' | 'snapshots'

const BADGES: Record<Badge, Message> = {
  live: msg('Live', 'picture of a device'),
  unavailable: msg('Not available', 'picture of a device'),
  reconnecting: msg('Reconnecting', 'picture of a device'),
  connecting: msg('Connecting', 'picture of a device'),
  snapshots: msg('Stills', 'picture of a device'),
}
/**
 * Badges without an entry get the muted tone in DeviceTitle.
 */
const TONES: Partial<Record<Badge, string>> = { live: 'text-success', unavailable: 'text-danger' }

/**
 * The order of the checks decides. Still images come first, so an old stream error isn't shown
 * while the live view is off, and an error comes before any other status. Both the state and the
 * status 'streaming' are needed for 'live': with the status alone, the badge still says that it's
 * connecting.
 */
function badgeOf({ isActive, state, error }: LiveView, status: string): Badge {
  if (!isActive) return 'snapshots'
  if (error || status === 'error') return 'unavailable'
  if (state && status === 'streaming') return 'live'
  return state && status === 'reconnecting' ? 'reconnecting' : 'connecting'
}

type Props = { model: DeviceWorkspaceModel; live: LiveView }

/** Shows the device's name, whether it can be controlled or only viewed, and the status of its picture. */
export function DeviceTitle({ model, live }: Props) {
  const { session, streamStatus } = useStore(model.store)
  if (!session) return t('Devices')
  const { name } = session.device
  const access = session.access === 'control' ? t('In use') : t('View only')
  const Mark = session.access === 'control' ? Hand : Eye
  const badge = badgeOf(live, streamStatus)
  return (
    <span className="flex min-w-0 items-center gap-1.5">
      <span title={name} className="truncate">
        {name}
      </span>
      <span title={access} className="shrink-0 text-muted">
        <Mark aria-hidden className="size-3.5" />
        <span className="sr-only">{access}</span>
      </span>
      <span data-status={badge} className={`shrink-0 text-2xs font-normal ${TONES[badge] ?? 'text-muted'}`}>
        {t(BADGES[badge])}
      </span>
    </span>
  )
}

/**
 * The disconnect button has no isDisabled, unlike the buttons that depend on isBusy, so a session
 * can be left while a request is still running.
 */
export function DeviceWorkspaceActions({
  model,
  live,
  onPopOut,
}: Props & { /** Not while it stands in a window of its own. */ onPopOut: (() => void) | undefined }) {
  const { session, isBusy, hasLivePreview, lacksDecoder, usesSnapshots } = useStore(model.store)
  // Shown only where there's no live preview. The cause is either this browser, which lacks a
  // decoder, or the machine, which sends no stream.
  const whyStill = lacksDecoder
    ? t('The live view needs a secure address (https) or a newer browser.')
    : t('This machine only sends still images.')
  if (!session) {
    return (
      <IconButton
        size="sm"
        label={t('Search for devices again')}
        isDisabled={isBusy}
        onPress={() => void model.refresh()}
      >
        <RefreshCw aria-hidden />
      </IconButton>
    )
  }
  return (
    <>
      {hasLivePreview ? (
        <IconButton
          size="sm"
          label={usesSnapshots ? t('Switch back to the live view') : t('Switch to still images')}
          isActive={!usesSnapshots}
          isDisabled={isBusy}
          onPress={() => model.store.setState({ usesSnapshots: !usesSnapshots })}
        >
          <Video aria-hidden />
        </IconButton>
      ) : (
        <span title={whyStill} className="grid size-7 shrink-0 place-items-center text-muted">
          <Camera aria-hidden className="size-4" />
          <span className="sr-only">{whyStill}</span>
        </span>
      )}
      <SessionMenu model={model} live={live} onPopOut={onPopOut} />
      <IconButton size="sm" label={t('Disconnect the device')} onPress={() => void model.release()}>
        <Unplug aria-hidden />
      </IconButton>
    </>
  )
}

function SessionMenu({ model, live, onPopOut }: Parameters<typeof DeviceWorkspaceActions>[0]) {
  const { session, isBusy, hasLivePreview, usesSnapshots } = useStore(model.store)
  // Holds the place of the menu and also whether it's open: undefined means closed.
  const [position, setPosition] = useState<MenuPosition>()
  if (!session) return null
  const { device, access } = session
  const canControl = access === 'control'

  const item = (id: string, label: string, Icon: typeof Eye, more?: Partial<ContextMenuItem>) => ({
    id,
    label,
    icon: <Icon aria-hidden />,
    ...more,
  })
  const busy = { isDisabled: isBusy }
  // Entries that don't apply are left out, such as the one for a separate window when onPopOut is
  // undefined. Entries that are only blocked by a running request stay in place, disabled. Reading
  // the screen also stays, disabled, if the device has no accessibility support.
  const items: ContextMenuItem[] = [
    ...(hasLivePreview && !usesSnapshots ? [item('reconnect', t('Reconnect'), RefreshCw)] : []),
    item('screenshot', t('Save a screenshot'), Camera, busy),
    item('inspect', t('Read the screen as text'), ScanText, { isDisabled: isBusy || !device.accessibility }),
    ...(onPopOut ? [item('window', t('Open in its own window'), AppWindow)] : []),
    ...(device.controls ? [item('tools', t('Device tools'), SlidersHorizontal, busy)] : []),
    ...(canControl && offersControl(device, 'powerOff')
      ? [item('powerOff', t('Switch off'), Power, { ...busy, variant: 'danger' })]
      : []),
  ]
  // The keys must match the ids of the items above. An id without an entry here would do nothing
  // when chosen, because the lookup tolerates a missing function.
  const actions: Record<string, () => void> = {
    reconnect: live.retry,
    screenshot: () => void model.screenshot(),
    inspect: () => void model.inspect(),
    window: () => onPopOut?.(),
    tools() {
      // The tools open at once, without waiting for the device. The request to read their values
      // is sent only with control of the session, so it's left out when viewing.
      model.store.setState({ hasTools: true })
      if (canControl) void model.control({ type: 'read' }, live.isActive)
    },
    // Sets a flag instead of calling the model, so this choice alone doesn't switch anything off.
    powerOff: () => model.store.setState({ asksPowerOff: true }),
  }
  return (
    <>
      <IconButton
        size="sm"
        label={t('More actions')}
        onPress={({ target }) => setPosition(belowEndOf(target))}
      >
        <Ellipsis aria-hidden />
      </IconButton>
      <ContextMenu
        position={position}
        items={items}
        onAction={(id) => actions[id]?.()}
        onClose={() => setPosition(undefined)}
      />
    </>
  )
}

/**
 * Needed to work out the left edge of the menu from the right edge of the button. If the menu is
 * drawn with another width, the two right edges no longer line up.
 */
const MENU_WIDTH = 180

/** Returns a menu position below the right end of an element. */
export function belowEndOf(target: Element): MenuPosition {
  const { right, bottom } = target.getBoundingClientRect()
  // A button with its right edge at 900 and its bottom at 40 gives x 720 and y 44. With the right
  // edge at 100, the difference would be -80, so x becomes 4 and the menu stays inside the page.
  return { x: Math.max(4, right - MENU_WIDTH), y: bottom + 4 }
}
