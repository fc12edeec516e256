import { createPublicKey, X509Certificate } from 'node:crypto'
import { hostname } from 'node:os'
import { openHostKey, readAccessFile, writeAccessFile } from './hostKey.ts'

export type Certificate = {
  key: string
  cert: string
  /** The certificate's SHA-256 fingerprint in lower-case hexadecimal, the format that pairing links use. */
  fingerprint: string
}

const DAY_MS = 24 * 60 * 60_000
/** Clients pin the certificate when they pair, so it should rarely change. */
const LIFETIME_MS = 10 * 365 * DAY_MS

/**
 * Returns the host's own certificate, which is created once. Clients know its fingerprint from their pairing
 * link.
 */
export async function openCertificate(dataDir: string): Promise<Certificate> {
  const key = openHostKey(dataDir)
  const stored = readStored(dataDir, key)
  if (stored) return stored
  // Imported on demand: it loads slowly and is rarely needed.
  const { generate } = await import('selfsigned')
  const name = hostname() || 'quorvane'
  const { cert } = await generate([{ name: 'commonName', value: 'Quorvane' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    keyPair: {
      privateKey: key,
      publicKey: createPublicKey(key).export({ type: 'spki', format: 'pem' }).toString(),
    },
    notAfterDate: new Date(Date.now() + LIFETIME_MS),
    extensions: [
      { name: 'basicConstraints', cA: false },
      { name: 'extKeyUsage', serverAuth: true },
      {
        name: 'subjectAltName',
        altNames: [
          { type: 2, value: 'localhost' },
          { type: 2, value: name },
          { type: 2, value: `${name}.local` },
        ],
      },
    ],
  })
  writeAccessFile(dataDir, key + cert)
  return describe(key, cert)
}

function readStored(dataDir: string, key: string): Certificate | undefined {
  const [cert] =
    /-----BEGIN CERTIFICATE-----[^]+?-----END CERTIFICATE-----\n?/.exec(readAccessFile(dataDir)) ?? []
  if (!cert) return undefined
  try {
    const isFresh = Date.parse(new X509Certificate(cert).validTo) > Date.now() + DAY_MS
    return isFresh ? describe(key, cert) : undefined
  } catch {
    // The file is damaged, so a new certificate is created. Clients then have to pair again.
    return undefined
  }
}

function describe(key: string, cert: string): Certificate {
  const fingerprint = new X509Certificate(cert).fingerprint256.replaceAll(':', '').toLowerCase()
  return { key, cert, fingerprint }
}
