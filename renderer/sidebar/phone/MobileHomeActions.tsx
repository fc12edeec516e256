/*
 * Shows the search and More buttons of the phone's home screen, and builds the lines of the menu
 * behind More. The lines combine fixed pages with the user's visible sidebar shortcuts. Which
 * fixed pages appear depends on the transport, the bound server and the shortcuts, and a line
 * without a usable server is disabled rather than left out.
 */
import {
  Cable,
  Ellipsis,
  Folders,
  Gauge,
  Globe,
  NotebookPen,
  Search,
  Server,
  Settings,
  UserRound,
} from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { msg, t } from '../../frame/text/t.ts'
import {
  selectBrowserBridgeServer,
  selectBrowserPanelAvailable,
} from '../../remote/browserClient/selectBoundServer.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { usePaletteStore } from '../../shell/palette/usePaletteStore.ts'
import { MobileCircleButton } from '../../shell/phone/pageSlots.tsx'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useSidebarShortcuts } from '../footer/useSidebarShortcuts.tsx'
import { type Action, type MenuLine, RowMenu } from '../rows/rowMenu.tsx'

/**
 * Shortcuts with these ids keep the `run` of `page` and open as a utility page. The others run
 * their own `onPress`.
 */
const SHORTCUTS_WITH_PAGE = new Set(['pullRequests', 'schedules'])

/** Replaces the footer on a phone: a search button, and a sheet with further pages. */
export function MobileHomeActions() {
  const [isOpen, setOpen] = useState(false)
  const isRemote = isRemoteHttpWebsocketTransport()
  // Can only be true with the remote transport, while no server is selected for it.
  const isDisabled = useRemoteServersStore((state) => isRemote && !selectBrowserBridgeServer(state))
  const hasBrowser = useRemoteServersStore(selectBrowserPanelAvailable)
  const shortcuts = useSidebarShortcuts().filter(({ isVisible }) => isVisible)
  // Prevents duplicates: a section that is already among the shortcuts, such as
  // `settings:profile`, doesn't get its fixed line as well.
  const isShortcut = (section: string) => shortcuts.some(({ id }) => id === `settings:${section}`)
  // Read without subscribing, because only actions are taken from the store.
  const { openMobileUtilityPage, openSettings, openSettingsSection } = usePanelStore.getState()
  const page = (id: string, label: string, icon: ReactNode): Action => ({
    id,
    label,
    icon,
    isDisabled,
    run: () => openMobileUtilityPage(id),
  })
  // A condition that fails leaves `false` in the array instead of a line. In the shortcuts, later
  // spreads override what `page` has set, so their order matters.
  const lines: MenuLine[] = [
    !isShortcut('profile') && page('profile', t(msg('Profile', 'page of the user')), <UserRound />),
    isRemote && page('usage', t('Usage'), <Gauge />),
    !isShortcut('remoteServers') && {
      id: 'machines',
      label: t('Hosts'),
      icon: <Server />,
      // Has no `isDisabled`, so the hosts can be reached even when the pages are disabled.
      run: () => openSettingsSection('remoteServers'),
    },
    isRemote && !isDisabled && page('projects', t('Projects'), <Folders />),
    isRemote && hasBrowser && page('browser', t('Browser'), <Globe />),
    isRemote && page('ports', t('Ports'), <Cable />),
    page('notes', t('Notes'), <NotebookPen />),
    ...shortcuts.map(({ id, label, icon, onPress }) => ({
      ...page(id, label, icon),
      ...(!SHORTCUTS_WITH_PAGE.has(id) && { run: onPress }),
      // The settings can be opened even if no host is connected.
      ...(id.startsWith('settings:') && { isDisabled: false }),
    })),
    { id: 'settings', label: t('Settings'), icon: <Settings />, run: () => openSettings() },
  ]
  return (
    <div className="m-home-actions">
      <MobileCircleButton
        aria-label={t('Search')}
        className="quorvane-floating-chrome"
        onPress={() => usePaletteStore.getState().open()}
      >
        <Search />
      </MobileCircleButton>
      <MobileCircleButton
        aria-label={t('More')}
        className="quorvane-floating-chrome"
        onPress={() => setOpen(true)}
      >
        <Ellipsis />
      </MobileCircleButton>
      <RowMenu
        label={t('More')}
        lines={lines}
        surface={{
          position: isOpen ? { x: 0, y: 0 } : undefined,
          target: null,
          // Makes `position` undefined again, which is its value while the menu is closed.
          onClose: () => setOpen(false),
        }}
      />
    </div>
  )
}
