import { isRecord } from '../helpers/isRecord.ts'
import { isSameData } from '../helpers/isSameData.ts'

/**
 * Finds what was changed from `before` to `mine`, and makes the same change to `theirs`. In records and
 * lists, this only changes the entries that differ, so that changes which others made to the rest in the
 * meantime are kept.
 */
export function rebaseChange(mine: unknown, before: unknown, theirs: unknown): unknown {
  if (isRecord(mine) && isRecord(before) && isRecord(theirs)) return rebaseRecord(mine, before, theirs)
  const lists = [mine, before, theirs].map(entriesById)
  if (!lists.every((list) => list !== undefined)) return mine
  const [my, former, their] = lists as [Entries, Entries, Entries]
  const kept = (ids: Iterable<string>) => [...ids].filter((id) => my.has(id) && former.has(id)).join('\n')
  // Use the order of `theirs`, unless `mine` has changed the order.
  const [first, second] = kept(my.keys()) === kept(former.keys()) ? [their, my] : [my, their]
  const rebased = rebaseRecord(Object.fromEntries(my), Object.fromEntries(former), Object.fromEntries(their))
  return [...new Set([...first.keys(), ...second.keys()])].flatMap((id) =>
    Object.hasOwn(rebased, id) ? [rebased[id]] : [],
  )
}

type Values = Record<string, unknown>

function rebaseRecord(mine: Values, before: Values, theirs: Values): Values {
  const rebased = { ...theirs }
  for (const key of Object.keys({ ...before, ...mine })) {
    if (isSameData(mine[key], before[key])) continue
    if (Object.hasOwn(mine, key)) rebased[key] = rebaseChange(mine[key], before[key], theirs[key])
    else delete rebased[key]
  }
  return rebased
}

type Entries = ReadonlyMap<string, unknown>

/**
 * Returns the entries by id, or undefined if their ids are missing or not unique. Such a list is replaced as
 * a whole.
 */
function entriesById(list: unknown): Entries | undefined {
  if (!Array.isArray(list)) return undefined
  const entries = new Map<string, unknown>()
  for (const entry of list as unknown[]) {
    const id = isRecord(entry) ? entry.id : entry
    if (typeof id !== 'string' || entries.has(id)) return undefined
    entries.set(id, entry)
  }
  return entries
}
