import type { Thread } from '../../contracts/records/threads/thread.ts'
import { projectRemoteThread, remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { pendingGuiLaunches } from '../../state/threads/launchTracking.ts'
import { hasCatalogPatch, overlayOptimisticPatch } from '../catalog/patches.ts'
import { mergeIncomingThreadRow } from './mergeIncomingThreadRow.ts'
import { remoteThreadWorkspace } from './remoteThreadWorkspace.ts'

/** By connection key: the host ids of threads that were shown here. One that is gone since was deleted here. */
const deliveredThreadIds = new Map<string, Set<string>>()

/** What became of a host's row here. While both stay as they are, there is nothing to do for the thread. */
const settledRows = new WeakMap<Thread, Thread>()

interface ThreadRowOptions {
  preserveThreadIds: ReadonlySet<string> | undefined
  servedThreadIds: ReadonlySet<string> | undefined
  /** All threads that the host has, where they are known. */
  hostThreadIds: readonly string[] | undefined
}

/** The host's threads as this client shows them: with what the user just did, which the host may not have yet. */
export function buildRemoteThreadRows(
  key: string,
  threads: readonly Thread[],
  { preserveThreadIds, servedThreadIds, hostThreadIds }: ThreadRowOptions,
): Thread[] {
  const { threads: held, pendingThreadConfigByThreadId: pendingConfigs } = useAppStore.getState()
  const heldById = threadsById(held)
  const delivered = deliveredThreads(key)
  const rows = threads.flatMap((thread) => {
    const id = remoteThreadId(key, thread.id)
    const existing = heldById.get(id)
    const isSettled =
      !pendingConfigs[id] && !hasCatalogPatch('thread', id) && pendingGuiLaunches(id).size === 0
    if (existing && isSettled && settledRows.get(thread) === existing) return existing
    if (!existing && delivered.has(thread.id) && servedThreadIds && !servedThreadIds.has(thread.id)) return []
    if (existing && preserveThreadIds?.has(thread.id)) return existing
    const row = overlayOptimisticPatch('thread', projectRemoteThread(key, thread))
    const merged = mergeIncomingThreadRow(existing, remoteThreadWorkspace(row, existing), pendingConfigs[id])
    if (isSettled) settledRows.set(thread, merged)
    return merged
  })
  const shownIds = rows.flatMap(({ remoteId }) => remoteId ?? [])
  const kept = hostThreadIds ? hostThreadIds.filter((id) => delivered.has(id)) : delivered
  deliveredThreadIds.set(key, new Set([...kept, ...shownIds]))
  return rows
}

/** The host ids of threads that the host's last lists had. */
export function deliveredThreads(key: string): ReadonlySet<string> {
  return deliveredThreadIds.get(key) ?? new Set()
}

/** When the host is removed. */
export function forgetDeliveredThreads(key: string): void {
  deliveredThreadIds.delete(key)
}
