import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../../contracts/records/threads/threadSnapshot.ts'
import { isSideChatThread } from '../../../state/app/sideChats.ts'
import type { AppState } from '../../../state/app/types.ts'
import { mergeThreadRecord } from '../../../state/threads/mergeThreadRecord.ts'
import { applyPendingThreadConfig, prunePendingThreadConfigs } from '../../../state/threads/pendingConfig.ts'
import { reconcileSnapshotThread } from '../../../state/threads/reconcileSnapshotThread.ts'
import { preserveSessionConfigOptions } from '../../../state/threads/sessionConfigOptions.ts'
import { shownPanes } from '../../../state/view/viewPanes.ts'
import { overlayOptimisticPatch } from '../../../remote/catalog/patches.ts'
import { preserveActiveTurnStart } from '../../../remote/rows/mergeIncomingThreadRow.ts'

/** The rows after a snapshot told how its thread stands. Rows that say the same stay the same objects. */
export function mergeSnapshotThread(
  { threads, view, pendingThreadConfigByThreadId: pendingConfigs }: AppState,
  snapshot: ThreadSnapshot,
): Pick<AppState, 'threads' | 'pendingThreadConfigByThreadId'> {
  const held = threads.find(({ id }) => id === snapshot.thread.id)
  const next = held && mergedThread(held)
  const isNews = next !== undefined && !isSameData(held, next)
  const nextThreads = isNews ? threads.map((thread) => (thread === held ? next : thread)) : threads
  return {
    threads: nextThreads,
    pendingThreadConfigByThreadId: prunePendingThreadConfigs(pendingConfigs, nextThreads),
  }

  function mergedThread(local: Thread): Thread {
    const { id, status } = snapshot.thread
    const isSeen = shownPanes(view).includes(id) || isSideChatThread(id)
    const reported: Thread =
      isSeen && status === 'finished' ? { ...snapshot.thread, status: 'idle' } : snapshot.thread
    const merged = mergeThreadRecord(local, overlayOptimisticPatch('thread', reported))
    const reconciled = reconcileSnapshotThread(local, merged, {
      runtimeStateCurrent: true,
      completedTurns: snapshot.completedTurns,
      runtimeItems: snapshot.runtimeItems,
    })
    const timed = preserveActiveTurnStart(local, reconciled)
    return applyPendingThreadConfig(preserveSessionConfigOptions(local, timed), pendingConfigs[id])
  }
}
