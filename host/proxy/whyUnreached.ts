import { isUntrustedCertificate } from './isUntrustedCertificate.ts'

/** Explains a failed request. Node reports every failure as "fetch failed", with the reason in `cause`. */
export function whyUnreached(host: string, error: unknown): string {
  const { code } = ((error as Error).cause ?? {}) as NodeJS.ErrnoException
  return isUntrustedCertificate(code)
    ? `The certificate of ${host} isn't trusted here. Behind a company proxy, set NODE_EXTRA_CA_CERTS to the company's certificate and start Quorvane again.`
    : `${host} could not be reached.`
}
