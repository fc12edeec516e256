/**
 * The most levels of nesting. Real documents have far fewer, and a schema or `JSON.stringify` can process
 * this many without a stack overflow.
 */
const MAX_DEPTH = 200

/**
 * Whether a value is nested too deeply to be validated, stored or forwarded.
 * `JSON.parse` itself has no limit.
 */
export function isTooDeep(value: unknown, depth = 0): boolean {
  if (typeof value !== 'object' || value === null) return false
  if (depth === MAX_DEPTH) return true
  return (Array.isArray(value) ? value : Object.values(value)).some((member) => isTooDeep(member, depth + 1))
}
