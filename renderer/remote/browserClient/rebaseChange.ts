import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'

/**
 * What was changed from `before` to `mine`, made to `theirs` instead. Of records only the members that differ count, so
 * that whoever changed another one meanwhile keeps that.
 */
export function rebaseChange(mine: unknown, before: unknown, theirs: unknown): unknown {
  if (!isRecord(mine) || !isRecord(before) || !isRecord(theirs)) return mine
  const rebased = { ...theirs }
  for (const key of Object.keys({ ...before, ...mine })) {
    if (isSameData(mine[key], before[key])) continue
    if (Object.hasOwn(mine, key)) rebased[key] = rebaseChange(mine[key], before[key], theirs[key])
    else delete rebased[key]
  }
  return rebased
}
