import { isRemoteHttpWebsocketTransport } from '../runtime/clientRuntime.ts'
import { appNotices } from '../state/app/notices.ts'
import { startRemoteBridgeBinding } from './browserClient/binding.ts'
import { followSettingsOfOtherTabs } from './browserClient/settingsMirror.ts'
import { forgetThreadSnapshot } from './browserClient/threadSnapshots.ts'
import { isHostOriginatedApplication } from './catalog/hostOriginated.ts'
import { registerRemoteCatalogOwner } from './connect/catalogOwner.ts'
import { recordHomeThreadWorkspace } from './rows/remoteThreadWorkspace.ts'
import { watchRemoteProjectWorkspaces } from './rows/watchRemoteProjectWorkspaces.ts'
import { watchRefusedHosts } from './servers/refusedHosts.ts'
import { remoteServers } from './servers/state.ts'
import { noteHostsReached } from '../runtime/failureReports.ts'
import { watchSharedServers } from './servers/reconcileSharedServers.ts'

/**
 * Starts everything about paired hosts that runs as long as the window is open, except for the connections,
 * which `useRemoteServerConnection` opens.
 */
export function startRemoteHosts(): void {
  registerRemoteCatalogOwner()
  appNotices.setHostOriginatedApplication(isHostOriginatedApplication)
  appNotices.threadWorkspaceSet.listen(recordHomeThreadWorkspace)
  if (isRemoteHttpWebsocketTransport()) {
    appNotices.threadForgotten.listen((threadId) => void forgetThreadSnapshot(threadId))
    startRemoteBridgeBinding()
    followSettingsOfOtherTabs()
  }
  watchRemoteProjectWorkspaces()
  watchSharedServers()
  watchRefusedHosts()
  remoteServers.subscribe(({ runtime }, before) => {
    if (runtime === before.runtime) return
    const hosts = Object.entries(runtime)
    const isOneBack = hosts.some(
      ([key, { status }]) => status === 'online' && before.runtime[key]?.status !== 'online',
    )
    // Once any host is back, withdraw the error messages about unreachable hosts. If this waited for all
    // hosts, one that is always offline would keep the messages about the others.
    if (isOneBack || hosts.every(([, { status }]) => status === 'online')) noteHostsReached()
  })
}
