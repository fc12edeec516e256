/*
 * Lays out the buttons above the sidebar, or hands over to the mobile header in a compact window.
 * Which buttons appear depends on the remote servers store, on whether projects can be added, and
 * on the client's capabilities. The browser and terminal buttons are components of their own, so
 * their subscriptions to panel state exist only while they are shown.
 */
import { FolderPlus, Globe, Search, SquareTerminal } from 'lucide-react'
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
import { FirstProjectActions } from '../firstRun/FirstProjectActions.tsx'
import { useCanAddProjects } from '../firstRun/FirstProjectPrompt.tsx'
import { usePaletteStore } from '../palette/usePaletteStore.ts'
import { UpdateCheckIndicator } from '../update/UpdateCheckIndicator.tsx'
import {
  toggleBrowserPanel,
  toggleGlobalTerminalPanel,
  useIsBrowserPanelShown,
  useIsGlobalTerminalShown,
} from './panelToggles.ts'
import { ThreadListViewMenu } from './ThreadListViewMenu.tsx'

/**
 * Typed as const, so that size stays the literal 'sm' when spread into a button instead of
 * widening to string.
 */
const SMALL = { size: 'sm', tooltipDelay: 150 } as const

/** The controls above the sidebar. */
export function WorkspaceToolbar() {
  const isCompact = useCompactLayout()
  // Selects a boolean instead of the server itself, so that a change to the server's data doesn't
  // render the toolbar again while it stays bound.
  const isBound = useRemoteServersStore((state) => selectBrowserBridgeServer(state) !== undefined)
  const hasBrowser = useRemoteServersStore(selectBrowserPanelAvailable)
  const canAddProjects = useCanAddProjects()
  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // when the window changes between compact and wide. Without a bound server, the header still
  // counts as connected unless the transport is the remote HTTP and WebSocket one.
  if (isCompact) return <MobileThreadListHeader connected={isBound || !isRemoteHttpWebsocketTransport()} />
  return (
    <div className="flex shrink-0 items-center gap-0.5">
      <IconButton {...SMALL} label={t('Command palette')} onPress={() => usePaletteStore.getState().open()}>
        <Search />
      </IconButton>
      {canAddProjects && (
        <FirstProjectActions
          trigger={
            <IconButton {...SMALL} label={t('Add project')}>
              <FolderPlus />
            </IconButton>
          }
        />
      )}
      <ThreadListViewMenu />
      {hasBrowser && <BrowserButton />}
      {hasClientCapability('localBackend') && <TerminalButton />}
      {hasClientCapability('nativeAppUpdates') && <UpdateCheckIndicator />}
    </div>
  )
}

/**
 * The label names what a press will do, while the tooltip stays the same in both states.
 */
function BrowserButton() {
  const isShown = useIsBrowserPanelShown()
  return (
    <IconButton
      {...SMALL}
      label={isShown ? t('Hide browser') : t('Show browser')}
      tooltip={t('Browser')}
      onPress={toggleBrowserPanel}
    >
      <Globe />
    </IconButton>
  )
}

/**
 * Keeps one label in both states and conveys the open panel through isActive instead.
 */
function TerminalButton() {
  const isShown = useIsGlobalTerminalShown()
  return (
    <IconButton {...SMALL} label={t('Terminal')} isActive={isShown} onPress={toggleGlobalTerminalPanel}>
      <SquareTerminal />
    </IconButton>
  )
}
