/**
 * Adds up numbers, values taken from entries, or chosen numeric members of records; an empty list
 * gives 0.
 */
export const sum = (values: readonly number[]): number => values.reduce((total, value) => total + value, 0)

export const sumBy = <T>(list: readonly T[], valueOf: (entry: T) => number): number => sum(list.map(valueOf))

/**
 * Optional members are excluded, because their type includes undefined.
 */
type NumberKey<T> = { [Key in keyof T]-?: T[Key] extends number ? Key : never }[keyof T]

export function sumMembers<T, Key extends NumberKey<T>>(
  records: readonly T[],
  keys: readonly Key[],
): Record<Key, number> {
  const sums = keys.map((key) => [key, sumBy(records, (record) => record[key] as number)])
  return Object.fromEntries(sums) as Record<Key, number>
}
