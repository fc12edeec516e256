/*
 * Sends thread and project commands over the window's current connection, which is looked up anew
 * for each command. If there is no connection, both functions reject instead of throwing, so
 * callers can handle every failure in the promise.
 */
import type { ProjectCommand, ProjectCommandResult } from '../../contracts/records/projects/projectCommand.ts'
import type { ThreadCommand } from '../../contracts/records/threads/threadCommand.ts'
import type { CommandOptions } from '../../runtime/client/threads.ts'
import { getManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'
import { hostSupportsProjectCommandResults } from './capabilities.ts'
import { sendHostThreadCommand, sendProjectCommand } from './commands.ts'
import { managedHostUnavailableError } from './managedHost.ts'

/* Sends commands to the back end of a desktop window. */

export async function sendManagedThreadCommand(
  command: ThreadCommand,
  options?: CommandOptions,
): Promise<void> {
  await sendHostThreadCommand(requireManagedClient(), command, options)
}

export async function sendManagedProjectCommand(
  command: ProjectCommand,
  options?: CommandOptions,
): Promise<ProjectCommandResult> {
  // Awaited before the client is looked up, because the connection may be replaced in the
  // meantime. If bounded results are supported, they override a `result` in the caller's options.
  const isBounded = await hostSupportsProjectCommandResults()
  return sendProjectCommand(requireManagedClient(), command, {
    ...options,
    ...(isBounded && { result: 'bounded' }),
  })
}

function requireManagedClient() {
  const session = getManagedLoopbackHost()
  if (!session) throw managedHostUnavailableError()
  return session.client
}
