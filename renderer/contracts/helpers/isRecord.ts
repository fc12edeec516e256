export type Fields = Record<string, unknown>

/** Whether a value that wasn't validated yet is an object with named members. False for lists. */
export function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
