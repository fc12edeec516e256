/** What lies at the end of a path of keys and list indexes; nothing when a step finds another kind of value. */
export function valueAtPath(value: unknown, path: readonly (string | number)[]): unknown {
  return path.reduce<unknown>((found, step) => {
    if (typeof found !== 'object' || found === null) return undefined
    if (Array.isArray(found) !== (typeof step === 'number')) return undefined
    // Own members only: a path comes from a host and must not find `constructor`.
    return Object.hasOwn(found, step) ? (found as Record<string | number, unknown>)[step] : undefined
  }, value)
}
