import { isWorkflowRunActive } from '../../../contracts/helpers/workflowActivity.ts'
import { isTurnActiveStatus, type Thread } from '../../../contracts/records/threads/thread.ts'
import type { AppState } from '../../../state/app/types.ts'
import { workflowToolInfo } from '../../../state/conversation/projection/workflow/workflowToolInfo.ts'
import { useWorkflowRunStore } from '../../workflows/useWorkflowRunStore.ts'
import { isSubAgentToolCall, isWorkflowToolCall } from '../../../state/conversation/items/toolCalls.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'

export type LiveItemContext = {
  thread: Thread | undefined
  /** Undefined if unknown. */
  isTurnOpen: boolean | undefined
  /** Whether the session has ended or its turn was interrupted. */
  isTerminated: boolean
  /** Index of the newest item that ended a turn, or -1. */
  lastAnchorIndex: number
}

const endedStatuses: ReadonlySet<string> = new Set(['inactive', 'error', 'finished'])

export function liveItemContext(
  state: AppState,
  threadId: string,
  indexById: ReadonlyMap<string, number>,
): LiveItemContext {
  const thread = state.threads.find(({ id }) => id === threadId)
  const turns = state.runtimeCompletedTurnsByThread[threadId] ?? []
  const anchors = turns.map(({ anchorItemId }) => indexById.get(anchorItemId ?? '') ?? -1)
  const wasCutOff = Boolean(thread?.interruptedTurn) && !isTurnActiveStatus(thread!.status)
  return {
    thread,
    isTurnOpen: state.runtimeOpenTurnByThread[threadId],
    isTerminated: thread !== undefined && (endedStatuses.has(thread.status) || wasCutOff),
    lastAnchorIndex: anchors.reduce((last, index) => Math.max(last, index), -1),
  }
}

/** Whether events may still change the item, so that it must stay in memory. */
export function isRuntimeItemLive(item: RuntimeItem, index: number, context: LiveItemContext): boolean {
  const { type, payload } = item
  if (type === 'goal' || type === 'plan') return false
  const isRunning = item.state !== 'completed' || (type === 'tool_call' && payload.status === 'running')
  if (type === 'tool_call' && isWorkflowToolCall(payload)) {
    if (!item.observedLive) return false
    return isRunning ? !context.isTerminated : isWorkflowGoingOn(item)
  }
  if (!isRunning) return false
  if (type === 'tool_call' && isSubAgentToolCall(payload)) return true

  if (context.isTerminated) return false
  if (payload.turnIndependent === true && item.observedLive) return true
  if (context.isTurnOpen === false || index <= context.lastAnchorIndex) return false
  return (
    item.observedLive === true || (context.thread !== undefined && isTurnActiveStatus(context.thread.status))
  )
}

/**
 * Whether the agents of a workflow may still be working. The tool call that started the workflow doesn't show
 * this, because it completes long before they do.
 */
function isWorkflowGoingOn(item: RuntimeItem): boolean {
  if (!workflowToolInfo(item.payload)) return false
  const run = useWorkflowRunStore.getState().byItemId[item.id]?.run
  return !run || isWorkflowRunActive(run)
}
