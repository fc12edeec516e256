import { rebaseChange } from '../settings/rebaseChange.ts'
import { isRecord } from './isRecord.ts'
import { isSameData } from './isSameData.ts'

/**
 * An edit on top of what others have changed since it began with `opened`: only members that it touched win, and of lists
 * of records only the entries.
 */
export function mergeEdit<Value extends object>(opened: Value, edited: Value, latest: Value): Value {
  const names = new Set([...Object.keys(edited), ...Object.keys(latest)]) as Set<keyof Value>
  const merge = (name: keyof Value): unknown => {
    const mine: unknown = edited[name]
    if (isSameData(opened[name], mine)) return latest[name]
    const isList = Array.isArray(mine) && mine.every(isRecord)
    return isList ? rebaseChange(mine, opened[name], latest[name]) : mine
  }
  const members = [...names].map((name) => [name, merge(name)])
  return Object.fromEntries(members.filter(([, value]) => value !== undefined)) as Value
}
