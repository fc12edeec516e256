import type { ThreadCommand } from '../../contracts/records/threads/threadCommand.ts'
import type { DraftSelection } from '../../contracts/records/threads/threadConfig.ts'
import { isHostConnectionError } from '../../runtime/client/errors.ts'
import { getProject, getThread } from '../../state/selectors/records.ts'
import { pinThread } from '../../state/threads/holds.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'
import { hostAdapterFor } from '../adapters/hostAdapterFor.ts'
import { isHostOriginatedApplication } from './hostOriginated.ts'
import { sendManagedProjectCommand, sendManagedThreadCommand } from './managedCommands.ts'
import { managedRootOwnerOf, refreshManagedRootCatalogSoon } from './managedHost.ts'

/*
 * Changes that were already applied in this window, and are sent to the host afterwards. If the host refuses
 * one, nothing is reverted here. Instead the user is notified, and the host's state replaces the local one
 * when it is read again.
 */

/**
 * Sends the thread's new workspace to this window's own back end. Returns false if nothing is sent, for
 * example because the thread belongs to a paired host, which has its own workspaces.
 */
export function setThreadWorkspaceOnHost(threadId: string, workspaceId: string | undefined): boolean {
  const thread = getThread(threadId)
  if (!thread || !managedRootOwnerOf(thread) || isHostOriginatedApplication()) return false
  const unpin = pinThread(threadId)
  const command = { kind: 'set-workspace', threadId, workspaceId: workspaceId ?? null } as const
  tell(sendManagedThreadCommand(command), () => {
    refreshManagedRootCatalogSoon()
    unpin()
  })
  return true
}

export function setProjectWorkspaceOnHost(projectId: string, workspaceId: string | undefined): boolean {
  const project = getProject(projectId) ?? { id: projectId }
  if (!managedRootOwnerOf(project) || isHostOriginatedApplication()) return false
  const command = { kind: 'set-workspace', projectId, workspaceId: workspaceId ?? null } as const
  tell(sendManagedProjectCommand(command), refreshManagedRootCatalogSoon)
  return true
}

export interface ThreadGroupAssignment {
  threadId: string
  /** If undefined, the thread is removed from its group. */
  groupId?: string | undefined
  groupName?: string | undefined
}

export function setThreadGroupsOnHost(
  assignments: readonly ThreadGroupAssignment[],
  reportFailure = reportCommandFailure,
): void {
  for (const { threadId, groupId, groupName } of assignments) {
    const thread = getThread(threadId)
    const host = hostAdapterFor(thread)
    if (!thread || !host) continue
    const command: ThreadCommand = groupId
      ? { kind: 'set-group', threadId: host.hostId, groupId, groupName: groupName ?? thread.title }
      : { kind: 'clear-group', threadId: host.hostId }
    tell(host.sendThreadCommand(command), host.pinThread(threadId), reportFailure)
  }
}

/**
 * Saves the agent and options that were last selected in the project, so that its next thread starts with
 * them in every client.
 */
export function setProjectDraftConfigOnHost(projectId: string, lastDraftConfig: DraftSelection): boolean {
  const host = hostAdapterFor(getProject(projectId))
  if (!host) return false
  const command = { kind: 'set-draft-config', projectId: host.hostId, lastDraftConfig } as const
  // Don't show an error if the connection was lost. The user didn't save these options explicitly, and they
  // are sent again with the next thread.
  const reportFailure = (error: unknown) => isHostConnectionError(error) || reportCommandFailure(error)
  tell(host.runProjectCommand(command), undefined, reportFailure)
  return true
}

function tell(
  command: Promise<unknown>,
  afterwards: () => void = () => undefined,
  reportFailure: (error: unknown) => unknown = reportCommandFailure,
): void {
  command.catch(reportFailure).finally(afterwards).catch(reportCommandFailure)
}
