/**
 * Remembers the link that is currently being paired and the last successful one, so that neither is handled
 * twice.
 */
export class PairingDuplicateTracker {
  inFlightDigest: string | null = null
  lastSucceededDigest: string | null = null

  decide(fingerprint: string): 'ignoreDuplicate' | 'proceed' {
    const isKnown = fingerprint === this.inFlightDigest || fingerprint === this.lastSucceededDigest
    return isKnown ? 'ignoreDuplicate' : 'proceed'
  }

  markInFlight(fingerprint: string): void {
    this.inFlightDigest = fingerprint
  }

  markSucceeded(fingerprint: string): void {
    this.lastSucceededDigest = fingerprint
    this.markFailed(fingerprint)
  }

  markFailed(fingerprint: string): void {
    if (this.inFlightDigest === fingerprint) this.inFlightDigest = null
  }

  reset(): void {
    this.inFlightDigest = null
    this.lastSucceededDigest = null
  }
}
