import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { hasTurn } from './threadFeed.ts'
import type { ThreadParts } from './threadParts.ts'
import { endOfCutTurn } from './heartbeat.ts'
import { turnCutByHost } from './turnCutByHost.ts'
import { withUnsentMessages } from './terminalThreads.ts'
import { createUndeliveredMessages, NOT_SENT } from './undeliveredMessages.ts'

/**
 * Cleans up after the host's last run, however it ended. No agent is running any more: open turns show as
 * interrupted, and queues are paused until the user resumes them.
 */
export function recoverThreads({
  host: { catalog, store },
  histories,
  followUps,
}: Pick<ThreadParts, 'host' | 'histories' | 'followUps'>): void {
  store.transaction(() => {
    const interrupted = new Set(histories.states.withOpenTurn())
    for (const threadId of new Set([...interrupted, ...histories.states.withBackgroundWork()])) {
      const left = histories.items.unfinished(threadId)
      histories.apply(threadId, [
        ...left.map((itemId) => ({
          type: 'item.completed' as const,
          threadId,
          itemId,
          payload: { status: 'error', wasInterrupted: true },
        })),
        ...(interrupted.has(threadId)
          ? [{ type: 'turn.completed' as const, threadId, state: 'interrupted' as const }]
          : []),
        { type: 'session.exited', threadId },
      ])
    }
    const undelivered = createUndeliveredMessages(histories)
    const unsent = new Set(histories.states.withUndelivered())
    for (const thread of catalog.threads()) {
      const written = unsent.has(thread.id) ? undelivered.all(thread.id) : []
      const lost = written.length > 0 ? undelivered.giveUp(thread.id, NOT_SENT) : []
      if (lost.length > 0) {
        histories.apply(thread.id, lost)
        const reason =
          thread.presentationMode === 'terminal' ? withUnsentMessages(NOT_SENT, written) : NOT_SENT
        catalog.saveThread(withUnsentMessage(thread, reason))
        continue
      }
      if (thread.status === 'inactive' || thread.status === 'finished') continue
      // An unsent message still waits for the user's answer.
      if (written.length > 0 && thread.status === 'idle' && thread.attention === 'needs_reply') continue
      const rested = atRest(thread, endOfCutTurn(store, thread))
      catalog.saveThread(rested)
      const wasCut = rested.lastTurnEndedAt !== thread.lastTurnEndedAt
      if (wasCut && rested.lastTurnStartedAt && rested.lastTurnEndedAt) {
        const { lastTurnStartedAt: startedAt, lastTurnEndedAt: endedAt, turnWaitedMs: waitedMs } = rested
        histories.addTurn(thread.id, { startedAt, endedAt, waitedMs })
      }
    }
    for (const threadId of histories.states.withWaitingInput()) followUps.pauseIncludingSteering(threadId)
  })
}

/**
 * Shows in the thread's row that a message wasn't sent. There is no interrupted turn, because no agent
 * had begun with the message.
 */
function withUnsentMessage(
  { activeTurnStartedAt: _none, turnId: _nor, ...thread }: Thread,
  errorMessage: string,
): Thread {
  return { ...thread, status: 'error', attention: 'error', errorMessage }
}

function atRest(thread: Thread, endedAt: string): Thread {
  const { activeTurnStartedAt, turnId: _over, ...rest } = thread
  if (thread.status === 'error') return rest
  const rested: Thread = { ...rest, status: 'inactive', attention: 'none' }
  const hadTurn = hasTurn(thread)
  if (!hadTurn || !activeTurnStartedAt) return rested
  const interruptedTurn = turnCutByHost(thread)
  // The host only counts the time of waiting for the user when a wait ends. So add the wait that was cut off,
  // which began with the row's last change.
  const waitedMs = interruptedTurn.wasWaiting ? Date.parse(endedAt) - Date.parse(thread.updatedAt) : 0
  return {
    ...rested,
    lastTurnStartedAt: activeTurnStartedAt,
    lastTurnEndedAt: endedAt,
    ...(waitedMs > 0 && { turnWaitedMs: (thread.turnWaitedMs ?? 0) + waitedMs }),
    interruptedTurn,
  }
}
