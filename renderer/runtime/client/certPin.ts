import { certificateMismatchError, hostUnreachableError, RemoteRequestError } from './errors.ts'

export type CertPinOptions = {
  certFingerprint?: string | null
  /** The fingerprint of the certificate that is really served at a URL, or null when none was found. */
  certFingerprintProbe?: (url: string) => Promise<string | null>
  /** Told the fingerprint when the first certificate of a host is taken on trust. */
  onCertFingerprintValidated?: (fingerprint: string) => void
  /** True when the fetch function itself refuses another certificate; then requests are sent without a probe. */
  transportEnforcesCertPin?: boolean
}

/** The address of one host, and the certificate it must show. */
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

  /** The full URL of a path of the host's API. An endpoint may itself lie below a path of another host. */
  hostUrl(path: string): URL {
    return new URL(this.endpoint.replace(/\/+$/, '') + path)
  }

  setCertFingerprintPin(fingerprint: string | null | undefined): void {
    this.pinnedCertFingerprint = fingerprint?.toLowerCase() || undefined
  }

  /** Probed once and remembered. Only a host that needs a certificate is asked again after a failed probe. */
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

  /** For pairing: the link, the pin and the served certificate must name the same host. */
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

  /** Called before anything secret is sent. A host behind TLS whose certificate can't be seen gets nothing. */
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
