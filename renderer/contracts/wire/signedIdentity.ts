/**
 * The text that a host signs to prove that it has this id. The first line prevents other uses of the
 * signature.
 */
export const signedIdentity = (desktopId: string, challenge: string): string =>
  ['quorvane host identity', desktopId, challenge].join('\n')
