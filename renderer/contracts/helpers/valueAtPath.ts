/** Returns the value at a path of object keys and list indexes. Undefined if the value has no such path. */
export function valueAtPath(value: unknown, path: readonly (string | number)[]): unknown {
  return path.reduce<unknown>((found, step) => {
    if (typeof found !== 'object' || found === null) return undefined
    if (Array.isArray(found) !== (typeof step === 'number')) return undefined
    // The path comes from a host and must not find `constructor`, so only read the object's own members.
    return Object.hasOwn(found, step) ? (found as Record<string | number, unknown>)[step] : undefined
  }, value)
}
