/*
 * Builds the footer's items: the visible shortcuts, the settings, and remote access with its
 * current status. The panel store tells which settings section is open, and from that follows
 * which item is active. The status combines a shared setting with an answer polled from the host,
 * and appears as a dot on the icon and as text in the tooltip.
 */
import { Radio, Settings } from 'lucide-react'
import { type ReactNode } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { DeferredSettingsOverlay } from '../../shell/deferred/deferredFeatures.ts'
import { t } from '../../frame/text/t.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { callHost } from '../../runtime/bridge.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useSidebarShortcuts } from './useSidebarShortcuts.tsx'

export type FooterItem = {
  id: string
  icon: ReactNode
  label: string
  tooltip?: string
  isActive: boolean
  onPress: () => void
  onPreload?: () => void
}

const POLL_MS = 5000

export function useFooterItems() {
  const shortcuts = useSidebarShortcuts().filter(({ isVisible }) => isVisible)
  const status = useRemoteAccessStatus()
  // `false` means that the settings are closed. An open panel without a known section must stay
  // distinct from that, so `isActive` below compares with `false` instead of testing for
  // truthiness.
  const section = usePanelStore(
    (panels) => panels.settingsOpen && (panels.settingsSection ?? panels.activeSettingsSection ?? ''),
  )
  const { openSettings, openSettingsSection } = usePanelStore.getState()
  const onPreload = () => ignoreFailure(DeferredSettingsOverlay.preload())
  // Active only if no more specific item stands for the open section, so that two buttons aren't
  // highlighted at once.
  const settings: FooterItem = {
    id: 'settings',
    icon: <Settings />,
    label: t('Settings'),
    isActive: section !== false && section !== 'remoteAccess' && !shortcuts.some(({ isActive }) => isActive),
    onPress: () => openSettings(),
    onPreload,
  }
  const statusText = { online: t('Online'), starting: t('Starting…'), failed: t('Failed'), off: t('Off') }[
    status
  ]
  const remoteAccess: FooterItem = {
    id: 'remoteAccess',
    icon: (
      <WithDot
        isShown={status === 'online' || status === 'failed'}
        color={status === 'failed' ? 'bg-danger' : 'bg-success'}
      >
        <Radio />
      </WithDot>
    ),
    label: t('Remote access'),
    tooltip: `${t('Remote access')} · ${statusText}`,
    isActive: section === 'remoteAccess',
    onPress: () => openSettingsSection('remoteAccess'),
    onPreload,
  }
  // A visible shortcut to the same section replaces this item, which would otherwise appear twice.
  // The result is an array of one item or none, so that callers can spread it.
  const isOffered =
    hasClientCapability('localBackend') && !shortcuts.some(({ id }) => id === 'settings:remoteAccess')
  return { shortcuts, settings, remoteAccess: isOffered ? [remoteAccess] : [] }
}

/** Whether this desktop serves the app to other devices. */
function useRemoteAccessStatus(): 'off' | 'starting' | 'online' | 'failed' {
  // The hook has to stay on the left of `&&`. On the right, it would be skipped whenever the
  // capability is missing.
  const isOn =
    useSharedSettingsStore((settings) => settings.remoteAccessEnabled) && hasClientCapability('localBackend')
  // The host reports `disabled` both when remote access is off and when it has failed. Only the
  // second comes with `failure`, and it becomes `failed` here.
  const { value, error } = useLoaded(
    isOn && 'pairing',
    async () => {
      const info = await callHost('getRemoteAccessPairing')
      return info.status === 'disabled' && info.failure ? 'failed' : info.status
    },
    { pollMs: POLL_MS },
  )
  if (!isOn) return 'off'
  // A request that fails counts as off. `failed` is kept for failures that the host itself
  // reports.
  if (error !== undefined) return 'off'
  if (value === 'failed') return value
  // No answer yet counts as starting, so the item doesn't show "Off" right after remote access is
  // turned on. A remaining status such as `disabled` gives `off`.
  return value === 'ready' ? 'online' : value === undefined || value === 'starting' ? 'starting' : 'off'
}

/**
 * `color` is a background class. The dot is positioned absolutely, so showing or hiding it doesn't
 * move the icon.
 */
export function WithDot({
  isShown,
  color,
  children,
}: {
  isShown: boolean
  color: string
  children: ReactNode
}) {
  return (
    <span className="relative grid place-items-center text-muted *:[svg]:size-4">
      {children}
      {isShown && <span className={`absolute -top-0.5 -right-0.5 size-1.5 rounded-full ${color}`} />}
    </span>
  )
}
