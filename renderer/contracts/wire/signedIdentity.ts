/** The text that a host signs to prove that it has this id. The first line rules out other uses. */
export const signedIdentity = (desktopId: string, challenge: string): string =>
  ['quorvane host identity', desktopId, challenge].join('\n')
