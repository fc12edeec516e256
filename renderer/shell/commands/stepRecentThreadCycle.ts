export type RecentThreadAnchor = { order: readonly string[]; index: number }

/**
 * Returns the next thread when the user steps through the recent ones. Opening a thread makes it the most
 * recent one, so further steps use the order from before the first step. Otherwise, they would only switch
 * between two threads.
 */
export function stepRecentThreadCycle(step: {
  candidateOrder: readonly string[]
  activeThreadId: string | undefined
  anchor: RecentThreadAnchor | null
  direction: 1 | -1
}): { targetThreadId: string | undefined; anchor: RecentThreadAnchor | null } {
  const { candidateOrder, activeThreadId, anchor, direction } = step
  const candidates = new Set(candidateOrder)
  const goesOn =
    anchor !== null &&
    anchor.order[anchor.index] === activeThreadId &&
    anchor.order.every((id) => candidates.has(id))
  const order = goesOn ? anchor.order : candidateOrder
  if (order.length === 0) return { targetThreadId: undefined, anchor: null }
  const from = activeThreadId === undefined ? -1 : order.indexOf(activeThreadId)
  const index =
    from < 0 && direction < 0 ? order.length - 1 : (from + direction + order.length) % order.length
  return { targetThreadId: order[index], anchor: { order, index } }
}
