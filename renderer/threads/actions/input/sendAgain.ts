import { hostProjectLocation } from '../../../contracts/records/projects/location.ts'
import { DEFAULT_TERMINAL_SIZE } from '../../../contracts/wire/names.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { definedOnly } from '../../../runtime/client/apiPath.ts'
import { ports } from '../../ports.ts'
import { keepsPermissions } from './keepsPermissions.ts'
import { locateThread } from './locateThread.ts'

/**
 * Asks the host to deliver a message that it has stored, but that no agent has received. The request contains
 * no text, because the host has it.
 */
export async function sendAgain(threadId: string, userMessageItemId: string): Promise<void> {
  const located = locateThread(threadId)
  if (!located) return
  const { thread, projectLocation } = located
  const { agentKind, agentInstanceId, config, presentationMode, sessionRef } = thread
  const request = definedOnly({
    agentKind,
    agentInstanceId,
    config,
    presentationMode,
    sessionRef,
    keepsPermissions: keepsPermissions(thread),
    userMessageItemId,
    prompt: '',
    initialSize: DEFAULT_TERMINAL_SIZE,
  })
  const host = ports.owningHostAdapter(thread)
  if (!host) {
    await callHost('startThread', { ...request, threadId, projectLocation })
    return
  }
  const start = { ...request, threadId: host.hostId, projectLocation: hostProjectLocation(projectLocation) }
  // Use a new command id. The message's own id was already used, and the host ignores repeated commands.
  await host.withClient((client) => client.startThread(start, { commandId: crypto.randomUUID() }))
}
