import { managedRowSequences } from '../../../remote/catalog/managedHost.ts'
import { threadStateSequence } from '../../../remote/connect/rowSequences.ts'
import type { HostAdapter } from '../../../remote/adapters/types.ts'

/**
 * Sequence number of the newest event of a thread that reached this window, about its
 * conversation or its state.
 */
export function lastSeenSequence({ session, hostId, connectionKey }: HostAdapter): number | undefined {
  const applied = session.threadSequence(hostId)
  const state =
    connectionKey === undefined
      ? managedRowSequences.threadSequence(hostId)
      : threadStateSequence(connectionKey, hostId)
  return applied === undefined || state === undefined ? (applied ?? state) : Math.max(applied, state)
}
