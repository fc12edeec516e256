import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { setOrDrop } from '../../app/recordKeys.ts'
import { atWork } from '../../threads/threadStatus.ts'
import type { ItemEvent } from './applyItemEvent.ts'
import type { RuntimeItem, ThreadRuntimeState } from './types.ts'

type ActivityState = Pick<ThreadRuntimeState, 'runtimeOpenTurnByThread' | 'runtimeCompletedTurnsByThread'> & {
  threads: Thread[]
}

/**
 * Whether the thread counts as idle, but its agent may still continue the last turn. If it does, the thread
 * is set back to working. False if the turn is known to have ended.
 */
export function isAtRest(state: ActivityState, threadId: string): boolean {
  if (state.runtimeOpenTurnByThread[threadId] === false) return false
  const thread = state.threads.find(({ id }) => id === threadId)
  return thread?.presentationMode === 'gui' && (thread.status === 'idle' || thread.status === 'finished')
}

/**
 * Reopens the last turn if its agent continues although the thread already counted as idle. Takes an event
 * that has changed something in the thread, and the changed item. Returns null if the event isn't work of the
 * agent.
 */
export function markTurnActivity(
  state: ActivityState,
  threadId: string,
  event: ItemEvent,
  item: RuntimeItem | undefined,
  now: () => number,
): Partial<ActivityState> | null {
  const thread = state.threads.find(({ id }) => id === threadId)
  if (!thread || !isAgentWork(event, item)) return null
  const { lastTurnEndedAt, ...others } = thread
  const resumed: Thread = {
    ...others,
    ...atWork,
    activeTurnStartedAt: thread.lastTurnStartedAt || thread.updatedAt || new Date(now()).toISOString(),
  }
  const byThread = state.runtimeCompletedTurnsByThread
  const turns = byThread[threadId] ?? []
  const startedAt = Date.parse(thread.lastTurnStartedAt ?? '')
  const endedAt = Date.parse(lastTurnEndedAt ?? '')
  const earlier = turns.filter((turn) => turn.startedAt !== startedAt || turn.endedAt !== endedAt)
  return {
    threads: state.threads.map((held) => (held === thread ? resumed : held)),
    ...(earlier.length < turns.length && {
      runtimeCompletedTurnsByThread: setOrDrop(byThread, threadId, earlier.length > 0 ? earlier : null),
    }),
  }
}

const besideTurns: ReadonlySet<string> = new Set([
  'user_message',
  'plan',
  'goal',
  'provider_handoff',
  'model_switch',
])

function isAgentWork(event: ItemEvent, item: RuntimeItem | undefined): boolean {
  if (!item || event.type === 'item.completed' || besideTurns.has(item.type)) return false
  if (item.payload.turnIndependent === true) return false
  return event.type === 'item.started' ? item.type !== 'error' : item.state !== 'completed'
}
