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
 * Changes that were made here already and that their host only has to hear of. Nothing is taken back when it refuses:
 * the user is told, and the host's own rows follow.
 */

/** Answers whether there was a host to tell: paired hosts have workspaces of their own. */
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
  /** None takes the thread out of its group. */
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

/** So that the next thread of the project starts with the same choices in every client. */
export function setProjectDraftConfigOnHost(projectId: string, lastDraftConfig: DraftSelection): boolean {
  const host = hostAdapterFor(getProject(projectId))
  if (!host) return false
  const command = { kind: 'set-draft-config', projectId: host.hostId, lastDraftConfig } as const
  // Nobody has asked for it: lost on the way, it is told with the next thread.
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
