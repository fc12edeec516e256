import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { runtimeRequestPayloadSchema } from '../../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { RuntimeItem, RuntimeRequest } from '../../../state/conversation/items/types.ts'

/**
 * Returns the agent's open request if this item of a snapshot represents one. Such items aren't part of the
 * conversation.
 */
export function openRequestOf(
  item: RuntimeItem,
  threadId: string,
  receivedAt: string,
): RuntimeRequest | undefined {
  if (!item.type.includes('request') || item.state === 'completed' || !isRecord(item.payload))
    return undefined
  const { requestId, requestType, payload } = item.payload
  const { data } = runtimeRequestPayloadSchema.safeParse(payload)
  if (!data || (typeof requestId !== 'string' && typeof requestId !== 'number')) return undefined
  return {
    requestId: String(requestId),
    threadId,
    requestType: typeof requestType === 'string' && requestType ? requestType : item.type,
    payload: data,
    receivedAt,
  }
}

/**
 * Merges the agent's open requests, such as questions to the user, with those of a snapshot. A request that
 * was open when the read began counts as answered if either the snapshot or this window no longer has it.
 * Requests that arrived after the read began are kept.
 */
export function reconcileOpenRequests(
  held: readonly RuntimeRequest[],
  inSnapshot: readonly RuntimeRequest[],
  isAwaiting: boolean,
  openAtReadStart: ReadonlySet<string> | undefined,
): readonly RuntimeRequest[] {
  // Keep the window's open requests, because not every host includes them in its snapshots.
  if (isAwaiting && inSnapshot.length === 0) return held
  const reported = new Set(isAwaiting ? inSnapshot.map(({ requestId }) => requestId) : [])
  const wasOpen = (requestId: string) => openAtReadStart?.has(requestId) ?? true
  const kept = held.filter(({ requestId }) => reported.has(requestId) || !wasOpen(requestId))
  const known = new Set([...held.map(({ requestId }) => requestId), ...(openAtReadStart ?? [])])
  const added = isAwaiting ? inSnapshot.filter(({ requestId }) => !known.has(requestId)) : []
  return kept.length === held.length && added.length === 0 ? held : [...added, ...kept]
}

/** Whether the agent waits for the user. Never true for threads that failed, ended or haven't started. */
export function isAwaitingUser({ status, attention }: Pick<Thread, 'status' | 'attention'>): boolean {
  if (status === 'error' || status === 'inactive' || status === 'launching') return false
  return [status, attention].some((state) => state === 'needs_approval' || state === 'needs_reply')
}
