/** The page's localStorage. Undefined if the user blocks it, since reading the property then throws. */
export function webStorage(): Storage | undefined {
  try {
    return globalThis.localStorage
  } catch {
    return undefined
  }
}
