export type Placement = 'before' | 'after'

/** Moves an id before or after another one. Returns the same list if nothing moves. */
export function reorderIds(ids: string[], movedId: string, targetId: string, placement: Placement): string[] {
  if (movedId === targetId || !ids.includes(movedId) || !ids.includes(targetId)) return ids
  const others = ids.filter((id) => id !== movedId)
  const index = others.indexOf(targetId) + (placement === 'after' ? 1 : 0)
  const reordered = [...others.slice(0, index), movedId, ...others.slice(index)]
  return reordered.every((id, i) => id === ids[i]) ? ids : reordered
}
