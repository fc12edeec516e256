import { isSameData } from './isSameData.ts'

/** An edit on top of what others have changed since it began with `opened`: only members that it touched win. */
export function mergeEdit<Value extends object>(opened: Value, edited: Value, latest: Value): Value {
  const names = new Set([...Object.keys(edited), ...Object.keys(latest)]) as Set<keyof Value>
  const members = [...names].map((name) => [
    name,
    (isSameData(opened[name], edited[name]) ? latest : edited)[name],
  ])
  return Object.fromEntries(members.filter(([, value]) => value !== undefined)) as Value
}
