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

/** Everything about paired hosts that runs as long as the window does. Connecting them is up to the shell. */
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
    // Not only when all are there: one that is always off, at home perhaps, would keep the notices about others.
    if (isOneBack || hosts.every(([, { status }]) => status === 'online')) noteHostsReached()
  })
}
