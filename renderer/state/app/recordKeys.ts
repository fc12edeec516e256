/*
 * Helpers for maps in stores, which are replaced and never mutated. They return the same map when nothing
 * changes, so that such a patch notifies no subscribers.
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

/** Sets the key, or drops it if the value is null or undefined. */
export function setOrDrop<T>(
  record: Record<string, T>,
  key: string,
  value: T | null | undefined,
): Record<string, T> {
  return value == null ? dropKey(record, key) : setKey(record, key, value)
}

export function setOrDropAll<T>(
  record: Record<string, T>,
  values: Iterable<[key: string, value: T | undefined]>,
): Record<string, T> {
  let next = record
  for (const [key, value] of values) next = setOrDrop(next, key, value)
  return next
}

/**
 * Returns the record with these fields, or the same object if nothing changes. An undefined value removes its
 * field, because our records omit optional fields rather than set them to undefined.
 */
export function withFields<T extends object>(
  record: T,
  fields: { [Key in keyof T]?: T[Key] | undefined },
): T {
  const changed = (Object.keys(fields) as (keyof T)[]).filter((key) => !Object.is(record[key], fields[key]))
  if (changed.length === 0) return record
  const next: Partial<T> = { ...record }
  for (const key of changed) {
    if (fields[key] === undefined) delete next[key]
    else next[key] = fields[key]
  }
  return next as T
}
