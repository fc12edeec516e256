import { isBrowserHost } from '../runtime/clientRuntime.ts'
import { fillRuntimePorts } from '../runtime/ports.ts'
import { appNotices } from '../state/app/notices.ts'
import { fillThreadPorts } from '../threads/ports.ts'
import { startRemoteBridgeBinding } from './browserClient/binding.ts'
import { browserFiles } from './browserClient/files.ts'
import { isHostOriginatedApplication } from './catalog/hostOriginated.ts'
import { registerRemoteCatalogOwner } from './connect/catalogOwner.ts'
import { fillRemotePorts } from './fillRemotePorts.ts'
import { remoteThreadPorts } from './history/remoteThreadPorts.ts'
import { recordHomeThreadWorkspace } from './rows/remoteThreadWorkspace.ts'
import { watchRemoteProjectWorkspaces } from './rows/watchRemoteProjectWorkspaces.ts'
import { watchSharedServers } from './servers/reconcileSharedServers.ts'

/** Everything about paired hosts that runs as long as the window does. Connecting them is up to the shell. */
export function startRemoteHosts(): void {
  fillRemotePorts()
  fillThreadPorts(remoteThreadPorts)
  if (isBrowserHost()) {
    // Its own answer also tells the stores.
    fillRuntimePorts({ browserFiles, answersItself: (name) => name === 'refreshAgentStatuses' })
  }
  registerRemoteCatalogOwner()
  appNotices.setHostOriginatedApplication(isHostOriginatedApplication)
  appNotices.threadWorkspaceSet.listen(recordHomeThreadWorkspace)
  startRemoteBridgeBinding()
  watchRemoteProjectWorkspaces()
  watchSharedServers()
}
