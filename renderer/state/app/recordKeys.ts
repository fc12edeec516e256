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

/** Several at once. */
export function setOrDropAll<T>(
  record: Record<string, T>,
  values: Iterable<[key: string, value: T | undefined]>,
): Record<string, T> {
  let next = record
  for (const [key, value] of values) next = setOrDrop(next, key, value)
  return next
}

/**
 * The record with these members, or the same record when they all hold already. Optional members of our records are
 * absent rather than empty, so an undefined value removes its member.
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
