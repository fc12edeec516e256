/**
 * Moves an item in a list that is only partly visible to the user. Hidden items keep their positions, and the
 * visible items fill the remaining positions in their new order.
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
