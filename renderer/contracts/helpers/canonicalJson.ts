/**
 * Returns JSON with the members of every object in a fixed order, so that equal values give equal texts.
 * Absent members are left out, and absent elements of a list become `null`, as in plain JSON.
 */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) {
    // Array.from also visits holes, which `map` would skip.
    return `[${Array.from(value, canonicalJson).join(',')}]`
  }
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null'
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([key, member]) => `${JSON.stringify(key)}:${canonicalJson(member)}`)
  return `{${members.join(',')}}`
}
