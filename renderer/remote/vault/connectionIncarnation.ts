/*
 * Each pairing of a host starts a new incarnation of its connection. Code that handles tokens remembers the
 * incarnation, and writes nothing once it is outdated, so that a late answer can't restore the tokens of an
 * earlier pairing.
 */

const incarnations = new Map<string, number>()

export const connectionIncarnation = {
  current: (connectionKey: string): number => incarnations.get(connectionKey) ?? 0,
  isCurrent: (connectionKey: string, incarnation: number): boolean =>
    connectionIncarnation.current(connectionKey) === incarnation,
  /**
   * Stops all code that still handles tokens of the former pairing from storing them. Call when a host is
   * removed, and for a new pairing before it writes anything.
   */
  begin(connectionKey: string): number {
    const incarnation = connectionIncarnation.current(connectionKey) + 1
    incarnations.set(connectionKey, incarnation)
    return incarnation
  },
}
