/** The page's local storage; nothing where the user forbids it, since reading the property throws there. */
export function webStorage(): Storage | undefined {
  try {
    return globalThis.localStorage
  } catch {
    return undefined
  }
}
