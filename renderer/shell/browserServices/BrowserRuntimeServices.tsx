import { useEffect } from 'react'
import { selectBrowserBridgeServer } from '../../remote/browserClient/selectBoundServer.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { keepHistoriesForReload } from '../../threads/history/keepHistoriesForReload.ts'
import { NotificationPermissionPrompt } from './NotificationPermissionPrompt.tsx'
import { useCloseSettledNotifications } from './useCloseSettledNotifications.ts'
import { useThreadDeepLink } from './useThreadDeepLink.ts'
import { useViewHistory } from './useViewHistory.ts'
import { useWebPushRegistration } from './useWebPushRegistration.ts'

/**
 * Provides a page in a browser with notifications, links to threads and the back button. In a desktop window,
 * the desktop shell shows the notifications, and the other two don't exist. Render this once.
 */
export function BrowserRuntimeServices() {
  return isBrowserHost() && <BrowserRuntimeServicesBody />
}

function BrowserRuntimeServicesBody() {
  const server = remoteServers(selectBrowserBridgeServer)
  const isConnected = remoteServers(
    ({ runtime }) => server !== undefined && runtime[remoteServerConnectionKey(server)]?.status === 'online',
  )
  useWebPushRegistration(server, isConnected)
  useThreadDeepLink()
  useViewHistory()
  useCloseSettledNotifications(isConnected)
  useEffect(keepHistoriesForReload, [])
  // Don't ask about notifications before the user has connected to a host.
  return isConnected && <NotificationPermissionPrompt />
}
