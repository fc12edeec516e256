/**
 * Replaces all projects or threads of one host in a list. The new ones take the positions of the old ones, so
 * that the hosts don't change places in the list whenever one of them responds. Returns the same list if
 * nothing changes.
 */
export function replaceHostRows<Row extends object>(
  list: Row[],
  isOfHost: (row: Row) => boolean,
  rows: readonly Row[],
): Row[] {
  const next: Row[] = []
  let used = 0
  for (const held of list) {
    const row = isOfHost(held) ? rows[used++] : held
    if (row) next.push(row)
  }
  next.push(...rows.slice(used))
  const isSame = next.length === list.length && next.every((row, index) => row === list[index])
  return isSame ? list : next
}
