import type { Thread } from '../../contracts/records/threads/thread.ts'
import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { projectRemoteThread, remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { mergeIncomingThreadRow } from '../../state/threads/mergeIncomingThreadRow.ts'
import type { PendingThread } from '../../state/threads/pendingThread.ts'
import { remoteThreadWorkspace } from './remoteThreadWorkspace.ts'

/**
 * Host ids of the threads that this window has shown. If one of them is missing in the store now, the user
 * has deleted it here.
 */
const deliveredThreadIds = new PerHost<Set<string>>()

/**
 * Maps each thread from the host to the local thread that was created from it. While both are unchanged,
 * there is nothing to do.
 */
const settledRows = new WeakMap<Thread, Thread>()

interface ThreadRowOptions {
  preserveThreadIds: ReadonlySet<string> | undefined
  servedThreadIds: ReadonlySet<string> | undefined
  /** The ids of all threads on the host, if they are known. */
  hostThreadIds: readonly string[] | undefined
}

/**
 * Converts the host's threads to those of this client, including the user's changes that the host may not
 * have applied yet. `pending` contains the changes that the host hasn't confirmed, by thread id.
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
    // Keep the thread as it is, because events that are newer than the host's list have already updated it.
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

/** Returns the host ids of the threads that this window has shown. */
export function deliveredThreads(key: string): ReadonlySet<string> {
  return deliveredThreadIds.get(key) ?? new Set()
}
