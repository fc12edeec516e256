import { existsSync } from 'node:fs'
import { isThreadAtRest } from '../../renderer/contracts/records/threads/threadStatus.ts'
import type { ThreadCommandOf } from '../../renderer/contracts/records/threads/threadCommand.ts'
import type { Histories } from '../history/histories.ts'
import type { PlacedItem } from '../history/itemStore.ts'
import { HostError } from '../http/hostError.ts'
import { copyLearning } from '../memory/learningState.ts'
import { newThread } from './newThread.ts'
import type { ThreadParts } from './threadParts.ts'
import { createUndeliveredMessages } from './undeliveredMessages.ts'

/**
 * Creates a thread that continues another one, from its end or an earlier item. Sessions can't be copied, so
 * the agent gets the copied conversation with its first message.
 */
export function forkThread(
  { host: { catalog, store }, histories }: ThreadParts,
  { threadId, sourceThreadId, throughItemId, title }: ThreadCommandOf<'fork'>,
): void {
  const known = catalog.thread(threadId)
  // A client that got no answer repeats the command, so the fork may already exist.
  if (known?.forkedFrom?.threadId === sourceThreadId) return
  if (known) throw new HostError(409, 'thread_exists', 'Another thread already has this ID.')
  const source = catalog.thread(sourceThreadId)
  if (!source) {
    throw new HostError(404, 'fork_source_unavailable', 'The thread to fork is no longer available.')
  }
  if (!isThreadAtRest(source)) {
    throw new HostError(
      409,
      'fork_source_active',
      'The agent is still working in this thread. Wait until it stops, then fork it.',
    )
  }
  const lastItemId = throughItemId ?? histories.items.newest(sourceThreadId)
  const asked = lastItemId === undefined ? undefined : histories.items.get(sourceThreadId, lastItemId)
  if (!asked) {
    throw new HostError(
      409,
      'fork_boundary_unavailable',
      "The message to fork from is no longer in this thread's history.",
    )
  }
  const last = beforeFailures(histories, sourceThreadId, asked)
  const { projectId, agentKind, config, worktreePath, worktreeBranch, ...rest } = source
  // If the worktree was deleted, the fork continues in the project's folder.
  const place = worktreePath && existsSync(worktreePath) ? { worktreePath, worktreeBranch } : {}
  catalog.saveThread({
    ...newThread({ id: threadId, projectId, title, agentKind, config }, { ...rest, ...place }),
    isTitleChosen: true,
    forkedFrom: { threadId: sourceThreadId, title: source.title, throughItemId: last.item.id },
  })
  histories.copy(sourceThreadId, threadId, last.position)
  copyLearning(store, sourceThreadId, threadId)
  const undelivered = createUndeliveredMessages(histories)
  const copied = undelivered.all(sourceThreadId).filter(({ itemId }) => histories.items.get(threadId, itemId))
  histories.apply(threadId, undelivered.adopt(threadId, copied))
}

/**
 * Returns the last item to copy into the new thread. Leaves out errors at the end of the earlier thread,
 * which mean nothing in the new one, and may even have advised the user to create it.
 */
function beforeFailures({ items }: Histories, threadId: string, last: PlacedItem): PlacedItem {
  for (const placed of items.backwards(threadId, last.position + 1))
    if (placed.item.type !== 'error') return placed
  return last
}
