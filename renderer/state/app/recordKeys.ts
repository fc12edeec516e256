/*
 * Maps in stores are replaced, never changed in place. These return the map they were given when nothing
 * changes, so that a patch made of them wakes nobody.
 */

export function dropKey<T>(record: Record<string, T>, key: string): Record<string, T> {
  if (!Object.hasOwn(record, key)) return record
  const { [key]: _dropped, ...rest } = record
  return rest
}

export function dropKeys<T>(record: Record<string, T>, keys: Iterable<string>): Record<string, T> {
  const present = [...keys].filter((key) => Object.hasOwn(record, key))
  if (present.length === 0) return record
  const rest = { ...record }
  for (const key of present) delete rest[key]
  return rest
}

export function setKey<T>(record: Record<string, T>, key: string, value: T): Record<string, T> {
  return Object.hasOwn(record, key) && Object.is(record[key], value) ? record : { ...record, [key]: value }
}

/** An absent value drops the key. */
export function setOrDrop<T>(
  record: Record<string, T>,
  key: string,
  value: T | null | undefined,
): Record<string, T> {
  return value == null ? dropKey(record, key) : setKey(record, key, value)
}
