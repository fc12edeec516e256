import { rebaseChange } from '../settings/rebaseChange.ts'
import { isRecord } from './isRecord.ts'
import { isSameData } from './isSameData.ts'

/**
 * Applies an edit that started from `opened` to the latest value. Only members that the edit has changed are
 * replaced, and in lists of records only the changed entries.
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
