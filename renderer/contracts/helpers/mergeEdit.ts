import { rebaseChange } from '../settings/rebaseChange.ts'
import { isRecord } from './isRecord.ts'
import { isSameData } from './isSameData.ts'

/**
 * Applies an edit to a value that may have changed since the edit began. `opened` is the value at that time.
 * Only replaces the members that the user has edited, and in lists of records only the edited entries.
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
