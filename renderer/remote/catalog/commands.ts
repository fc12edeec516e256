import type { ProjectCommand, ProjectCommandResult } from '../../contracts/records/projects/projectCommand.ts'
import { isCatalogProjectCommand } from '../../contracts/records/projects/projectCommand.ts'
import { isCatalogThreadCommand, type ThreadCommand } from '../../contracts/records/threads/threadCommand.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import type { CommandOptions } from '../../runtime/client/threads.ts'
import { runKeyedAction } from '../keyedActions.ts'

export type ProjectCommandSendOptions = CommandOptions & {
  /**
   * Makes the host return only the affected project instead of all. Set this only for hosts that support it.
   */
  result?: 'bounded'
}

const removals: ReadonlySet<ThreadCommand['kind']> = new Set([
  'delete-worktree-group',
  'remove-threads',
  'delete',
  'archive',
])

/**
 * Sends a command to a thread's host. Most commands get an id, so that the host runs a repeated one only
 * once.
 */
export function sendHostThreadCommand(
  client: RemoteHostClient,
  command: ThreadCommand,
  { commandId = isCatalogThreadCommand(command) ? crypto.randomUUID() : undefined }: CommandOptions = {},
): Promise<void> {
  const send = () => client.sendThreadCommand(command, commandId === undefined ? {} : { commandId })
  if (!removals.has(command.kind)) return send()
  // Removals may affect the same worktree, so send them to a host one at a time.
  return runKeyedAction(`thread:remove-host:${new URL(client.endpoint).origin}`, send, { queue: true })
}

export function sendProjectCommand(
  client: RemoteHostClient,
  command: ProjectCommand,
  { commandId, result }: ProjectCommandSendOptions = {},
): Promise<ProjectCommandResult> {
  const needsId = result === 'bounded' || isCatalogProjectCommand(command)
  const id = commandId ?? (needsId ? crypto.randomUUID() : undefined)
  if (id === undefined) return client.projectCommand(command)
  return client.projectCommand(command, { commandId: id, ...(result && { result }) })
}
