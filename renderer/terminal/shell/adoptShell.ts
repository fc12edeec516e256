import { getManagedLoopbackRoute } from '../../runtime/routing/routeHost.ts'
import { shellOwnerFor, shellOwners } from '../../runtime/routing/shellOwners.ts'
import { pairedTerminalOwner } from '../feed/watchRoutedTerminal.ts'

/** After a reload nothing else says where a shell's keys go, and that it is closed as a shell. */
export function adoptShell(shellId: string, connectionKey: string | undefined): void {
  const paired = pairedTerminalOwner(shellId, connectionKey)?.desktopId
  const desktopId = paired ?? getManagedLoopbackRoute()?.desktopId
  if (desktopId) shellOwners.adopt(shellId, shellOwnerFor(paired ? 'paired' : 'managed-loopback', desktopId))
}
