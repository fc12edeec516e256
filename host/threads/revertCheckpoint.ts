import type { ProcedurePayload, ProcedureResult } from '../../renderer/contracts/procedures/catalogue.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { refuseOvertaken } from '../events/refuseOvertaken.ts'
import { inCheckoutQueue } from '../git/checkoutQueue.ts'
import { FileCheckpoints, type FilesReverted } from '../git/fileCheckpoints.ts'
import type { Commit } from '../http/commandReceipts.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { noteDeletedSessions } from '../sessionImport/deletedSessions.ts'
import type { ThreadParts } from './threadParts.ts'

/** Reverts the files and the conversation to the state before a message. */
export async function revertCheckpoint(
  parts: ThreadParts,
  threadId: string,
  { checkpointItemId, files, kept, asSeen }: Omit<ProcedurePayload<'revertCheckpoint'>, 'threadId'>,
  commit: Commit,
): Promise<ProcedureResult<'revertCheckpoint'>> {
  const { host, histories, feed, threads } = parts
  refuseOvertaken(host, asSeen, [threadId])
  const placed = histories.items.get(threadId, checkpointItemId)
  if (!placed) throw notFound('This message is no longer part of the conversation.')
  await threads.close(threadId)

  const checkpoints = new FileCheckpoints(host.store)
  const hasFiles = checkpoints
    .list(threadId)
    .checkpoints.some((known) => known.checkpointItemId === checkpointItemId)
  let reverted: FilesReverted | undefined
  if (hasFiles) {
    const location = threads.locationOf(threadId)
    const folder = locationHostPath(location)
    try {
      reverted = await inCheckoutQueue(folder, () =>
        checkpoints.revert(folder, threadId, checkpointItemId, { files, kept }),
      )
    } catch (error) {
      if (error instanceof HostError) throw error
      host.log('threads', `Files could not be taken back: ${error instanceof Error ? error.message : error}`)
      return { outcome: 'failed' }
    }
    host.signals.filesChanged(location)
  }
  // When the user reverts to a message, its text returns to the composer, so the message itself is removed,
  // too.
  const isMessage = placed.item.type === 'user_message'
  feed.flush()
  // Remove the messages only after the files are restored. If either step fails, the user can try again,
  // because the message to which they revert still exists.
  return commit(() => {
    truncateConversation(parts, threadId, isMessage ? placed.position - 1 : placed.position)
    return { outcome: 'completed', ...reverted }
  })
}

/**
 * Removes everything after a position in the conversation. The agent's session still contains what was
 * removed, so the next message starts a new session.
 */
export function truncateConversation(
  { host, histories, feed }: ThreadParts,
  threadId: string,
  lastKept: number,
): void {
  const { catalog, events, store } = host
  feed.flush()
  const removed: string[] = []
  let anchor: string | undefined
  for (const { item, position } of histories.items.backwards(threadId)) {
    if (position <= lastKept) {
      anchor = item.id
      break
    }
    removed.push(item.id)
  }
  store.transaction(() => {
    histories.items.remove(threadId, removed)
    const anchors = histories.turns.removeAnchored(threadId, new Set(removed))
    histories.states.write(threadId, { contextUsage: undefined })
    histories.states.touch(threadId)
    const thread = catalog.thread(threadId)
    if (thread) {
      noteDeletedSessions(store, [thread])
      // An error or interruption in the thread's row belongs to the removed turns, so remove it, too.
      const { sessionRef: _forgotten, errorMessage: _failure, interruptedTurn: _break, ...rest } = thread
      const hasFailed = rest.status === 'error'
      catalog.saveThread({ ...rest, ...(hasFailed && { status: 'inactive', attention: 'none' }) })
      store.afterCommit(() => events.publish({ type: 'remote-threads-changed' }))
    }
    const event: RuntimeEvent | undefined =
      anchor === undefined
        ? undefined
        : {
            type: 'runtime.truncated',
            threadId,
            itemId: anchor,
            removedCompletedTurnAnchors: anchors,
          }
    store.afterCommit(() =>
      events.publish(
        event
          ? { type: 'thread-runtime-events-multi', batches: [{ threadId, events: [event] }] }
          : { type: 'thread-reset', threadId },
      ),
    )
  })
}
