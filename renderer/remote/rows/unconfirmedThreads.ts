import type { Thread } from '../../contracts/records/threads/thread.ts'
import { LONGEST_LIST_READ_MS } from '../../state/app/pendingEdits.ts'
import type { AppState } from '../../state/app/types.ts'
import { threadHolds } from '../../state/threads/holds.ts'
import { isUnconfirmedByHost } from '../../state/threads/hostThreadCreation.ts'
import { deliveredThreads } from './buildRemoteThreadRows.ts'

type Launches = Pick<
  AppState,
  'provisioningWorktreeThreadIds' | 'pendingThreadLaunches' | 'connectingThreadIds'
>

/**
 * Tells threads that a host may not list yet, or that somebody needs right now. A list that was read just before
 * such a thread came to be must not take it away again. Ask before the new list is taken in.
 */
export function unconfirmedThreads(connectionKey: string, state: Launches): (thread: Thread) => boolean {
  const delivered = deliveredThreads(connectionKey)
  const held = threadHolds()
  const newSince = Date.now() - LONGEST_LIST_READ_MS
  return ({ id, remoteId, createdAt }) =>
    held.has(id) ||
    state.provisioningWorktreeThreadIds[id] === true ||
    state.pendingThreadLaunches[id] !== undefined ||
    state.connectingThreadIds[id] !== undefined ||
    isUnconfirmedByHost(id) ||
    (Date.parse(createdAt) > newSince && !delivered.has(remoteId ?? ''))
}
