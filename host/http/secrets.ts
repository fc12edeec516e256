import { createHash, randomBytes } from 'node:crypto'

/** Returns 256 random bits, encoded for use in URLs and headers. */
export function newSecret(): string {
  return randomBytes(32).toString('base64url')
}

/** Secrets are stored as hashes, so that reading the data file doesn't reveal them. */
export function hashSecret(secret: string): string {
  return createHash('sha256').update(secret).digest('base64url')
}
