import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { setOrDrop } from '../../app/recordKeys.ts'
import { atWork } from '../../threads/threadStatus.ts'
import type { ItemEvent } from './applyItemEvent.ts'
import type { RuntimeItem, ThreadRuntimeState } from './types.ts'

type ActivityState = Pick<ThreadRuntimeState, 'runtimeOpenTurnByThread' | 'runtimeCompletedTurnsByThread'> & {
  threads: Thread[]
}

/**
 * Whether the thread's status is idle, but the end of its last turn hasn't been reported. The agent may still
 * continue that turn, and the thread is then set back to working.
 */
export function isAtRest(state: ActivityState, threadId: string): boolean {
  if (state.runtimeOpenTurnByThread[threadId] === false) return false
  const thread = state.threads.find(({ id }) => id === threadId)
  return thread?.presentationMode === 'gui' && (thread.status === 'idle' || thread.status === 'finished')
}

/**
 * Sets an idle thread back to working, because its agent continues the last turn after all. `event` has
 * changed `item`. Returns null if that wasn't done by the agent, for example because it is the user's
 * message.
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
