import type { RuntimeEvent } from '../../../contracts/records/threads/runtimeEvent.ts'

/*
 * Calls to agents that the host starts separately (crossagent calls), as far as this window has seen them
 * running. Such an agent may outlive the session that called it, so the end of the session doesn't end the
 * call. Calls known only from history have ended long ago.
 */

const marks = new Map<string, Set<string>>()

export function markLiveCrossagentItems(threadId: string, events: readonly RuntimeEvent[]): void {
  for (const event of events) {
    const isToolEvent =
      event.type === 'item.updated' || (event.type === 'item.started' && event.itemType === 'tool_call')
    if (!isToolEvent || event.payload.isCrossagent !== true) continue
    const ids = marks.get(threadId)
    if (ids) ids.add(event.itemId)
    else marks.set(threadId, new Set([event.itemId]))
  }
}

export function wasCrossagentSeenLive(threadId: string, itemId: string): boolean {
  return marks.get(threadId)?.has(itemId) ?? false
}

export function forgetLiveCrossagentMarks(matchesThread: (threadId: string) => boolean): void {
  for (const threadId of marks.keys()) if (matchesThread(threadId)) marks.delete(threadId)
}
