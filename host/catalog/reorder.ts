/** Returns the ids with `moved` placed before or after `target`, or unchanged if `target` is missing. */
export function moveBeside(
  ids: readonly string[],
  moved: readonly string[],
  target: string,
  placement: 'before' | 'after',
): string[] {
  const rest = ids.filter((id) => !moved.includes(id))
  const place = rest.indexOf(target)
  if (place < 0) return [...ids]
  const known = moved.filter((id) => ids.includes(id))
  return rest.toSpliced(placement === 'before' ? place : place + 1, 0, ...known)
}
