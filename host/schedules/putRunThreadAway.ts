import { isThreadAtWork, type Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { ThreadParts } from '../threads/threadParts.ts'
import { runMessageId } from './runMessage.ts'
import type { StoredRun } from './scheduleStore.ts'

/**
 * Marks the thread of a scheduled run as done when the run's result is archived, and reopens it when that is
 * undone. Nobody would do this by hand for thousands of runs. If the user has continued in the thread, it
 * stays as it is.
 */
export function putRunThreadAway(
  { host: { catalog, store, events }, histories }: ThreadParts,
  { id, threadId, result }: Pick<StoredRun, 'id' | 'threadId' | 'result'>,
  archivedAt: string | null,
): void {
  const thread = threadId === undefined ? undefined : catalog.thread(threadId)
  if (!thread || thread.archived) return

  function save(next: Thread): void {
    catalog.saveThread(next)
    store.afterCommit(() => events.publish({ type: 'remote-threads-changed' }))
  }
  if (archivedAt === null) {
    const { doneAt, ...open } = thread
    if (thread.done && doneAt === result?.archivedAt) save({ ...open, done: false })
    return
  }
  const isGoneOnWith = histories.items
    .allOf(thread.id, 'user_message')
    .some(({ item }) => !item.parentItemId && item.id !== runMessageId(id))
  if (isGoneOnWith || thread.done || thread.starred || isThreadAtWork(thread)) return
  save({ ...thread, done: true, doneAt: archivedAt })
}
