/**
 * The errors of Node and npm if a company's proxy answers in place of a site, with a certificate of its own.
 */
const UNTRUSTED = /SELF_SIGNED_CERT|UNABLE_TO_(GET_ISSUER_CERT|VERIFY_LEAF)/

export const isUntrustedCertificate = (said: string | undefined): boolean => UNTRUSTED.test(said ?? '')
