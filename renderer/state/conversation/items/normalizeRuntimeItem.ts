import type { HostRuntimeItem } from '../../../contracts/records/threads/runtimeEvent.ts'
import { applyStreamRetention } from './streams.ts'
import { isSubAgentToolCall } from './toolCalls.ts'
import type { RuntimeItem } from './types.ts'

/** Converts an item of a host's history for the timeline. Fields that only live items have are left out. */
export function normalizeRuntimeItem(record: HostRuntimeItem): RuntimeItem {
  const { id, type, state, payload, streams, detailsDeferred, parentItemId, startedAt } = record
  return applyStreamRetention({
    id,
    type,
    state,
    payload,
    streams,
    ...(detailsDeferred && { detailsDeferred }),
    ...(parentItemId && { parentItemId }),
    ...(startedAt !== undefined && isSubAgentToolCall(payload) && { startedAt }),
  })
}
