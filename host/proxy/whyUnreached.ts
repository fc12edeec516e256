import { isUntrustedCertificate } from './isUntrustedCertificate.ts'

/** Explains a failed request. Node reports every failure as "fetch failed", with the reason in `cause`. */
export function whyUnreached(host: string, error: unknown): string {
  const { code } = ((error as Error).cause ?? {}) as NodeJS.ErrnoException
  return isUntrustedCertificate(code)
    ? `The certificate of ${host} isn't trusted here. Behind a company's proxy, name the company's own one in NODE_EXTRA_CA_CERTS and start Quorvane again.`
    : `${host} could not be reached.`
}
