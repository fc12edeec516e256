import type { HostRuntimeItem } from '../../../contracts/records/threads/runtimeEvent.ts'
import { applyStreamRetention } from './streams.ts'
import type { RuntimeItem } from './types.ts'

/** An item of a host's history as the timeline keeps it. What only a live item has is left out. */
export function normalizeRuntimeItem(record: HostRuntimeItem): RuntimeItem {
  const { id, type, state, payload, streams, detailsDeferred, parentItemId } = record
  return applyStreamRetention({
    id,
    type,
    state,
    payload,
    streams,
    ...(detailsDeferred && { detailsDeferred }),
    ...(parentItemId && { parentItemId }),
  })
}
