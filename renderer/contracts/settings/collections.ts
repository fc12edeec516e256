/* Functions for the maps and lists in the settings. None of them modifies its arguments. */

/** Renames a key. If the new key already exists, `merge` combines the moved value with the existing one. */
export function moveKey<T>(
  map: Record<string, T>,
  from: string,
  to: string,
  merge: (moved: T, inPlace: T) => T,
): Record<string, T> {
  if (!Object.hasOwn(map, from)) return map
  const { [from]: moved, ...others } = map
  const value = moved as T
  return { ...others, [to]: Object.hasOwn(others, to) ? merge(value, others[to] as T) : value }
}

/** Renames the key `from` and every key that starts with `from:`. */
export function moveVariantKeys<T>(
  map: Record<string, T>,
  from: string,
  to: string,
  merge: (moved: T, inPlace: T) => T,
): Record<string, T> {
  const variants = Object.keys(map).filter((key) => key === from || key.startsWith(`${from}:`))
  return variants.reduce((moved, key) => moveKey(moved, key, to + key.slice(from.length), merge), map)
}

export function renameInList(list: readonly string[], from: string, to: string): string[] {
  return unique(list.map((item) => (item === from ? to : item)))
}

export function unique<T>(items: Iterable<T>): T[] {
  return [...new Set(items)]
}

export function mapValues<T, R>(
  map: Readonly<Record<string, T>>,
  change: (value: T) => R,
): Record<string, R> {
  return Object.fromEntries(Object.entries(map).map(([key, value]) => [key, change(value)]))
}

export function withoutKey<T>(map: Readonly<Record<string, T>>, key: string): Record<string, T> {
  const { [key]: _removed, ...others } = map
  return others
}

/** Returns the list with or without the item. */
export function withMembership<T>(list: readonly T[], item: T, member: boolean): T[] {
  return member ? unique([...list, item]) : list.filter((other) => other !== item)
}
