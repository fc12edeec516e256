/**
 * The text that a host signs to prove that it has this id. Because of the first line, the signature can't be
 * used for anything else.
 */
export const signedIdentity = (desktopId: string, challenge: string): string =>
  ['quorvane host identity', desktopId, challenge].join('\n')
