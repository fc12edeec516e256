import type { Thread } from '../../contracts/records/thread.ts'
import { projectRemoteThread } from '../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { overlayOptimisticPatch } from '../catalog/patches.ts'
import { mergeIncomingThreadRow } from './mergeIncomingThreadRow.ts'
import { remoteThreadWorkspace } from './remoteThreadWorkspace.ts'

/** By connection key: the host ids of threads that were shown here. One that is gone since was deleted here. */
const deliveredThreadIds = new Map<string, Set<string>>()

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
    const row = projectRemoteThread(key, thread)
    const existing = heldById.get(row.id)
    if (!existing && delivered.has(thread.id) && servedThreadIds && !servedThreadIds.has(thread.id)) return []
    if (existing && preserveThreadIds?.has(thread.id)) return existing
    const shown = remoteThreadWorkspace(overlayOptimisticPatch('thread', row), existing)
    return mergeIncomingThreadRow(existing, shown, pendingConfigs[row.id])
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
