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
 * Returns a function that checks whether a thread must be kept although its host doesn't list it, because it
 * is in use or still being created.
 */
export function threadsInUse(state: Launches): (thread: Pick<Thread, 'id'>) => boolean {
  const held = threadHolds()
  return ({ id }) =>
    held.has(id) ||
    state.provisioningWorktreeThreadIds[id] === true ||
    state.pendingThreadLaunches[id] !== undefined ||
    state.connectingThreadIds[id] !== undefined ||
    isUnconfirmedByHost(id)
}

/**
 * Returns a function that checks whether to keep a thread that the host's new list lacks. Threads in use are
 * kept, and so are new ones, because the host may have created them after it put the list together. Call this
 * before applying the new list: a thread that an earlier list contained doesn't count as new.
 */
export function unconfirmedThreads(connectionKey: string, state: Launches): (thread: Thread) => boolean {
  const delivered = deliveredThreads(connectionKey)
  const isInUse = threadsInUse(state)
  const newSince = Date.now() - LONGEST_LIST_READ_MS
  return (thread) =>
    isInUse(thread) || (Date.parse(thread.createdAt) > newSince && !delivered.has(thread.remoteId ?? ''))
}
