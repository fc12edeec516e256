import { certificateMismatchError, hostUnreachableError, RemoteRequestError } from './errors.ts'

export type CertPinOptions = {
  certFingerprint?: string | null
  /**
   * Returns the fingerprint of the certificate that is served at a URL, or null if it can't be determined.
   */
  certFingerprintProbe?: (url: string) => Promise<string | null>
  /** Called when a host's certificate is trusted because none was pinned yet. Receives its fingerprint. */
  onCertFingerprintValidated?: (fingerprint: string) => void
  /**
   * Set if the fetch function itself rejects every certificate but the pinned one, so that no probe is
   * needed.
   */
  transportEnforcesCertPin?: boolean
}

/** The address of a host, and the certificate that it has to present. */
export class CertPinnedEndpoint {
  readonly endpoint: string
  pinnedCertFingerprint: string | undefined
  readonly certFingerprintProbe: CertPinOptions['certFingerprintProbe']
  readonly onCertFingerprintValidated: CertPinOptions['onCertFingerprintValidated']
  readonly transportEnforcesCertPin: boolean
  #certFingerprintVerification: Promise<string | null> | undefined

  constructor(endpoint: string, options: CertPinOptions) {
    this.endpoint = endpoint
    this.certFingerprintProbe = options.certFingerprintProbe
    this.onCertFingerprintValidated = options.onCertFingerprintValidated
    this.transportEnforcesCertPin = options.transportEnforcesCertPin === true
    this.setCertFingerprintPin(options.certFingerprint)
  }

  /**
   * Returns the full URL of a path in the host's API. The endpoint may itself contain a path, if the host is
   * reached through another one.
   */
  hostUrl(path: string): URL {
    return new URL(this.endpoint.replace(/\/+$/, '') + path)
  }

  setCertFingerprintPin(fingerprint: string | null | undefined): void {
    this.pinnedCertFingerprint = fingerprint?.toLowerCase() || undefined
  }

  /**
   * Returns the fingerprint of the certificate that the host presents, or null if it can't be determined. The
   * result is cached. Only a failure with an HTTPS host isn't, so that the next call tries again.
   */
  async probeCertFingerprint(): Promise<string | null> {
    const probe = this.certFingerprintProbe
    if (!probe) return null
    this.#certFingerprintVerification ??= probe(this.hostUrl('/').href).catch(() => null)
    const running = this.#certFingerprintVerification
    const found = (await running) || null
    if (!found && this.#mustShowCertificate() && this.#certFingerprintVerification === running) {
      this.#certFingerprintVerification = undefined
    }
    return found
  }

  /**
   * Call when pairing. Throws if the fingerprint in the link isn't that of the pinned certificate or, if none
   * is pinned, of the one that the host presents.
   */
  async refuseCertFingerprintMismatch(linkFingerprint: string | null | undefined): Promise<void> {
    if (!linkFingerprint) return
    const reference = this.pinnedCertFingerprint ?? (await this.probeCertFingerprint())
    if (!reference || sameFingerprint(reference, linkFingerprint)) return
    throw new RemoteRequestError(
      "The pairing link's certificate fingerprint does not match the server's TLS certificate. The link may be cloned, or the server certificate changed — re-generate the pairing QR on the desktop.",
      502,
      'certificate_fingerprint_mismatch',
      { requestPhase: 'presend', requestMayHaveCommitted: false },
    )
  }

  /**
   * Call before sending anything secret. If a certificate is pinned, throws if the host presents another one,
   * or if that of an HTTPS host can't be determined.
   */
  async refuseUnexpectedCertificate(): Promise<void> {
    const pin = this.pinnedCertFingerprint
    if (!pin || !this.certFingerprintProbe || this.transportEnforcesCertPin) return
    const served = await this.probeCertFingerprint()
    if (served && !sameFingerprint(served, pin)) throw certificateMismatchError()
    if (!served && this.#mustShowCertificate()) throw hostUnreachableError()
  }

  #mustShowCertificate(): boolean {
    return new URL(this.endpoint).protocol === 'https:'
  }
}

function sameFingerprint(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase()
}
