import type { Thread } from '../../contracts/records/threads/thread.ts'
import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { projectRemoteThread, remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { mergeIncomingThreadRow } from '../../state/threads/mergeIncomingThreadRow.ts'
import type { PendingThread } from '../../state/threads/pendingThread.ts'
import { remoteThreadWorkspace } from './remoteThreadWorkspace.ts'

/** The host ids of threads that were shown here. One that is gone since was deleted here. */
const deliveredThreadIds = new PerHost<Set<string>>()

/** What became of a host's row here. While both stay as they are, there is nothing to do for the thread. */
const settledRows = new WeakMap<Thread, Thread>()

interface ThreadRowOptions {
  preserveThreadIds: ReadonlySet<string> | undefined
  servedThreadIds: ReadonlySet<string> | undefined
  /** All threads that the host has, where they are known. */
  hostThreadIds: readonly string[] | undefined
}

/**
 * The host's threads as this client shows them: with what the user just did, which the host may not have yet. `pending`
 * tells of which threads the host has caught up with some of that, and what is left.
 */
export function buildRemoteThreadRows(
  key: string,
  threads: readonly Thread[],
  { preserveThreadIds, servedThreadIds, hostThreadIds }: ThreadRowOptions,
): { rows: Thread[]; pending: ReadonlyMap<string, PendingThread | undefined> } {
  const state = useAppStore.getState()
  const heldById = threadsById(state.threads)
  const pending = new Map<string, PendingThread | undefined>()
  const delivered = deliveredThreads(key)
  const rows = threads.flatMap((thread) => {
    const id = remoteThreadId(key, thread.id)
    const existing = heldById.get(id)
    const isSettled = !state.pendingByThreadId[id]
    if (existing && isSettled && settledRows.get(thread) === existing) return existing
    const isKnownRow = servedThreadIds !== undefined && !servedThreadIds.has(thread.id)
    if (!existing && isKnownRow && delivered.has(thread.id)) return []
    // Events have told more of it since the host listed it.
    if (existing && (isKnownRow || preserveThreadIds?.has(thread.id))) return existing
    const row = remoteThreadWorkspace(projectRemoteThread(key, thread), existing)
    const merged = mergeIncomingThreadRow(state, existing, row)
    if (isSettled) settledRows.set(thread, merged.thread)
    else pending.set(id, merged.pending[id])
    return merged.thread
  })
  const shownIds = rows.flatMap(({ remoteId }) => remoteId ?? [])
  const kept = hostThreadIds ? hostThreadIds.filter((id) => delivered.has(id)) : delivered
  deliveredThreadIds.set(key, new Set([...kept, ...shownIds]))
  return { rows, pending }
}

/** The host ids of threads that the host's last lists had. */
export function deliveredThreads(key: string): ReadonlySet<string> {
  return deliveredThreadIds.get(key) ?? new Set()
}
