import { projectConnectionKey } from '../../projects/machines/machine.ts'
import { getManagedLoopbackRoute } from '../../runtime/routing/routeHost.ts'
import { shellOwnerFor, shellOwners } from '../../runtime/routing/shellOwners.ts'
import { parseRemoteEntityId } from '../../runtime/values/remoteIds.ts'
import { getProject } from '../../state/selectors/records.ts'
import { pairedTerminalOwner } from '../feed/watchRoutedTerminal.ts'
import type { ShellTab } from './shellTabs.ts'

/**
 * Restores the owner of a shell after a reload, so that its input and its closing are sent to the right host.
 */
export function adoptShell(shellId: string, connectionKey: string | undefined): void {
  const paired = pairedTerminalOwner(shellId, connectionKey)?.desktopId
  const desktopId = paired ?? getManagedLoopbackRoute()?.desktopId
  if (desktopId) shellOwners.adopt(shellId, shellOwnerFor(paired ? 'paired' : 'managed-loopback', desktopId))
}

/** Restores the owner of both shells in a tab. The project may have been removed from the list by now. */
export function adoptTab({ id, splitId, projectId }: ShellTab): void {
  const project = getProject(projectId)
  const owner = project ? projectConnectionKey(project) : parseRemoteEntityId(projectId, 'project')?.desktopId
  for (const shellId of [id, splitId]) if (shellId) adoptShell(shellId, owner)
}
