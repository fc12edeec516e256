/** What a host signs to prove that it is the one with this id. The first line keeps the signature from meaning anything else. */
export const signedIdentity = (desktopId: string, challenge: string): string =>
  ['quorvane host identity', desktopId, challenge].join('\n')
