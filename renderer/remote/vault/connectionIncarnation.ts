/*
 * Each pairing of a host is an incarnation of its connection. Whoever keeps tokens notes the incarnation and writes
 * nothing once it has passed: a late answer must not bring back the tokens of an old pairing.
 */

const incarnations = new Map<string, number>()

export const connectionIncarnation = {
  current: (connectionKey: string): number => incarnations.get(connectionKey) ?? 0,
  isCurrent: (connectionKey: string, incarnation: number): boolean =>
    connectionIncarnation.current(connectionKey) === incarnation,
  /** For a new pairing, before it writes anything, and for a removal. */
  begin(connectionKey: string): number {
    const incarnation = connectionIncarnation.current(connectionKey) + 1
    incarnations.set(connectionKey, incarnation)
    return incarnation
  },
}
