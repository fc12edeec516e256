export type Fields = Record<string, unknown>

/** For data that nobody has checked yet: whether it has members by name. A list has none. */
export function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
