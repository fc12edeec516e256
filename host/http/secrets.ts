import { createHash, randomBytes } from 'node:crypto'

/** 256 random bits that fit into an address and a header. */
export function newSecret(): string {
  return randomBytes(32).toString('base64url')
}

/** What is kept of a secret: enough to recognise it, useless to whoever reads the file. */
export function hashSecret(secret: string): string {
  return createHash('sha256').update(secret).digest('base64url')
}
