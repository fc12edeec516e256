/** Far more than any document has, and far less than what overflows the stack of a schema or of `JSON.stringify`. */
const MAX_DEPTH = 200

/** JSON of any depth can be read, but not checked, stored or sent on. */
export function isTooDeep(value: unknown, depth = 0): boolean {
  if (typeof value !== 'object' || value === null) return false
  if (depth === MAX_DEPTH) return true
  return (Array.isArray(value) ? value : Object.values(value)).some((member) => isTooDeep(member, depth + 1))
}
