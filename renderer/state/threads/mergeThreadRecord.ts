import type { Thread } from '../../contracts/records/threads/thread.ts'
import { withFields } from '../app/recordKeys.ts'

/**
 * A host's row of a thread, with what only this window knows kept from the row it has. The incoming row itself when
 * nothing is to be kept.
 */
export function mergeThreadRecord(local: Thread, incoming: Thread): Thread {
  const kept: Partial<Thread> = {}
  if (local.updatedAt > incoming.updatedAt) kept.updatedAt = local.updatedAt
  if (isSeenDifferently(local, incoming)) kept.status = local.status
  const isSameSession = local.sessionRef?.providerSessionId === incoming.sessionRef?.providerSessionId
  // Rows of a catalogue leave out what the live session reports once.
  if (isSameSession && local.slashCommands && !incoming.slashCommands)
    kept.slashCommands = local.slashCommands
  return Object.keys(kept).length === 0 ? incoming : withFields(incoming, kept)
}

/**
 * `finished` is an idle thread whose last turn nobody looked at, and whether anybody did is known here. A newer row
 * may tell of a turn that ended since.
 */
function isSeenDifferently(local: Thread, incoming: Thread): boolean {
  if (local.status === 'finished') return incoming.status === 'idle'
  return local.status === 'idle' && incoming.status === 'finished' && incoming.updatedAt <= local.updatedAt
}

/** Whether a host's row is older than the thread's switch to another agent, which is still on its way. */
export function isSnapshotBeforeProviderSwitch(
  held: Thread,
  incoming: Thread,
  fromAgentKind: string | undefined,
): boolean {
  return (
    fromAgentKind !== undefined && held.agentKind !== fromAgentKind && incoming.agentKind === fromAgentKind
  )
}
