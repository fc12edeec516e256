/**
 * Moves an item within a list of which the user sees only some. Hidden items keep their places; the visible ones
 * fill theirs in the new order.
 */
export function reorderVisibleSubset<T>(
  full: readonly T[],
  visible: readonly T[],
  from: number,
  to: number,
): T[] {
  if (from === to || from < 0 || to < 0 || from >= visible.length) return [...full]
  const reordered = [...visible]
  reordered.splice(to, 0, ...reordered.splice(from, 1))
  const shown = new Set(visible)
  let next = 0
  return full.map((item) => (shown.has(item) ? (reordered[next++] ?? item) : item))
}
