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
 * Returns a function that checks whether a thread is in use, or so new that its host may not list it yet.
 * Lists that were read before such a thread was created must not remove it. Call this before applying the new
 * list.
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
