import type { RuntimePayload } from '../../../contracts/records/threads/runtimeEvent.ts'
import { translateMessageKey } from '../../../frame/text/translateMessageKey.ts'
import { wasCrossagentSeenLive } from './crossagentMarks.ts'
import { isRunningSubAgentToolCall } from './toolCalls.ts'
import type { RuntimeItem } from './types.ts'

export type SettleOptions = {
  /** Whether to skip calls that this window has seen start, because these may still be running. */
  preserveObservedLive?: boolean
  /** Whether the session has ended. Only then do sub-agents in the background end. */
  sessionEnded?: boolean
  force?: boolean
  preserveCrossagent?: boolean
}

/**
 * Marks calls to other agents as ended if they won't report anything any more. Returns null if there are
 * none.
 */
export function settleStaleSubAgents(
  threadId: string,
  items: Record<string, RuntimeItem>,
  options: SettleOptions,
): Record<string, RuntimeItem> | null {
  const settled = Object.values(items).filter((item) => isStale(threadId, item, options))
  if (settled.length === 0) return null
  return { ...items, ...Object.fromEntries(settled.map((item) => [item.id, settle(item)])) }
}

function isStale(threadId: string, item: RuntimeItem, options: SettleOptions): boolean {
  const { preserveObservedLive, sessionEnded, force, preserveCrossagent } = options
  if (preserveObservedLive && item.observedLive) return false
  if (!isRunningSubAgentToolCall(item)) return false
  if (item.payload.subAgentBackground === true && !sessionEnded && !force) return false
  const mayStillRun =
    item.payload.isCrossagent === true && (preserveCrossagent || wasCrossagentSeenLive(threadId, item.id))
  return force || !mayStillRun
}

function settle(item: RuntimeItem): RuntimeItem {
  const { payload } = item
  const interrupted: RuntimePayload = { ...payload, status: 'error' }
  if (payload.subAgentStatus === 'running' || payload.subAgentStatus === 'paused') {
    interrupted.subAgentStatus = 'failed'
  }
  const isCrossagent = payload.isCrossagent === true
  if (isCrossagent && (payload.crossagentStatus ?? 'running') === 'running') {
    interrupted.crossagentStatus = 'failed'
  }
  if (payload.result === undefined) {
    const text = translateMessageKey('runtime.delegatedAgentInterrupted')
    interrupted.result = isCrossagent ? text : { error: text }
  }
  return { ...item, state: 'completed', payload: interrupted }
}
