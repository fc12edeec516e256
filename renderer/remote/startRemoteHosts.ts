import { appNotices } from '../state/app/notices.ts'
import { startRemoteBridgeBinding } from './browserClient/binding.ts'
import { isHostOriginatedApplication } from './catalog/hostOriginated.ts'
import { watchRemoteProjectWorkspaces } from './rows/watchRemoteProjectWorkspaces.ts'

/** Everything about paired hosts that runs as long as the window does. Connecting them is up to the shell. */
export function startRemoteHosts(): void {
  appNotices.setHostOriginatedApplication(isHostOriginatedApplication)
  startRemoteBridgeBinding()
  watchRemoteProjectWorkspaces()
}
