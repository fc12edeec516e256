/**
 * Matches the errors that Node and npm report if a company's proxy answers in place of a site, and uses its
 * own certificate.
 */
const UNTRUSTED = /SELF_SIGNED_CERT|UNABLE_TO_(GET_ISSUER_CERT|VERIFY_LEAF)/

export const isUntrustedCertificate = (said: string | undefined): boolean => UNTRUSTED.test(said ?? '')
