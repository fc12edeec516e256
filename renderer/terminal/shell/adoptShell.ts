import { projectConnectionKey } from '../../projects/machines/machine.ts'
import { getManagedLoopbackRoute } from '../../runtime/routing/routeHost.ts'
import { shellOwnerFor, shellOwners } from '../../runtime/routing/shellOwners.ts'
import { parseRemoteEntityId } from '../../runtime/values/remoteIds.ts'
import { getProject } from '../../state/selectors/records.ts'
import { pairedTerminalOwner } from '../feed/watchRoutedTerminal.ts'
import type { ShellTab } from './shellTabs.ts'

/**
 * Restores after a reload which host runs a shell, so that input and the request to close it are sent there.
 */
export function adoptShell(shellId: string, connectionKey: string | undefined): void {
  const paired = pairedTerminalOwner(shellId, connectionKey)?.desktopId
  const desktopId = paired ?? getManagedLoopbackRoute()?.desktopId
  if (desktopId) shellOwners.adopt(shellId, shellOwnerFor(paired ? 'paired' : 'managed-loopback', desktopId))
}

/**
 * After a reload, restores which host runs the shells of a tab. This works even if the tab's project is no
 * longer in the list.
 */
export function adoptTab({ id, splitId, projectId }: ShellTab): void {
  const project = getProject(projectId)
  const owner = project ? projectConnectionKey(project) : parseRemoteEntityId(projectId, 'project')?.desktopId
  for (const shellId of [id, splitId]) if (shellId) adoptShell(shellId, owner)
}
