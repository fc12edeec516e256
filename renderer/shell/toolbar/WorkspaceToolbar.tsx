import { FolderPlus, Globe, Search, SquareTerminal } from 'lucide-react'
import { useStore } from 'zustand'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import {
  selectBrowserBridgeServer,
  selectBrowserPanelAvailable,
} from '../../remote/browserClient/selectBoundServer.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { hasClientCapability, isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { MobileThreadListHeader } from '../../sidebar/MobileThreadListHeader.tsx'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { ports } from '../../state/ports.ts'
import { usePanelTabShown } from '../../state/selectors/panels.ts'
import { FirstProjectActions } from '../firstRun/FirstProjectActions.tsx'
import { usePaletteStore } from '../palette/usePaletteStore.ts'
import { UpdateCheckIndicator } from '../update/UpdateCheckIndicator.tsx'
import { toggleBrowserPanel, toggleGlobalTerminalPanel } from './panelToggles.ts'
import { ThreadListViewMenu } from './ThreadListViewMenu.tsx'

const SMALL = { size: 'sm', tooltipDelay: 150 } as const

/** The controls above the sidebar. */
export function WorkspaceToolbar() {
  const isCompact = useCompactLayout()
  const isBound = useRemoteServersStore((state) => selectBrowserBridgeServer(state) !== undefined)
  const hasBrowser = useRemoteServersStore(selectBrowserPanelAvailable)
  if (isCompact) return <MobileThreadListHeader connected={isBound || !isRemoteHttpWebsocketTransport()} />
  return (
    <div className="flex shrink-0 items-center gap-0.5">
      <IconButton {...SMALL} label={t('Command palette')} onPress={() => usePaletteStore.getState().open()}>
        <Search />
      </IconButton>
      <FirstProjectActions
        trigger={
          <IconButton {...SMALL} label={t('Add project')}>
            <FolderPlus />
          </IconButton>
        }
      />
      <ThreadListViewMenu />
      {hasBrowser && <BrowserButton />}
      {hasClientCapability('localBackend') && <TerminalButton />}
      {hasClientCapability('nativeAppUpdates') && <UpdateCheckIndicator />}
    </div>
  )
}

function BrowserButton() {
  const isOpen = usePanelStore((panels) => panels.browserPanelOpen)
  const isShown = usePanelTabShown('browser')
  return (
    <IconButton
      {...SMALL}
      label={isOpen && isShown ? t('Hide browser') : t('Show browser')}
      tooltip={t('Browser')}
      onPress={toggleBrowserPanel}
    >
      <Globe />
    </IconButton>
  )
}

function TerminalButton() {
  const isOpen = useStore(ports.terminalPanel, (panel) => panel.isOpen && panel.source === 'global')
  const isAtBottom = useSharedSettingsStore((settings) => settings.terminalPosition === 'bottom')
  const isShown = usePanelTabShown('terminal')
  return (
    <IconButton
      {...SMALL}
      label={t('Terminal')}
      isActive={isOpen && (isAtBottom || isShown)}
      onPress={toggleGlobalTerminalPanel}
    >
      <SquareTerminal />
    </IconButton>
  )
}
