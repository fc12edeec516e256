/** The list with these ids moved before or after another one, or as it was when that one is missing. */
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
