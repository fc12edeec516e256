import { X509Certificate } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'

export type Certificate = {
  key: string
  cert: string
  /** SHA-256 in lower-case hexadecimal, as pairing links carry it. */
  fingerprint: string
}

const DAY_MS = 24 * 60 * 60_000
/** Paired clients insist on this very certificate, so it should hardly ever change. */
const LIFETIME_MS = 10 * 365 * DAY_MS

/** The host's own certificate. It is made once; clients know it by the fingerprint in their pairing link. */
export async function openCertificate(dataDir: string): Promise<Certificate> {
  const folder = join(dataDir, 'access')
  const path = join(folder, 'certificate.pem')
  const stored = readStored(path)
  if (stored) return stored
  // Needed once in the host's life, and slow to load.
  const { generate } = await import('selfsigned')
  const name = hostname() || 'quorvane'
  const made = await generate([{ name: 'commonName', value: 'Quorvane' }], {
    keyType: 'ec',
    algorithm: 'sha256',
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
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const draft = `${path}.${process.pid}`
  writeFileSync(draft, made.private + made.cert, { mode: 0o600, flush: true })
  renameSync(draft, path)
  return describe(made.private, made.cert)
}

function readStored(path: string): Certificate | undefined {
  try {
    const text = readFileSync(path, 'utf8')
    const [key] =
      /-----BEGIN [A-Z ]*PRIVATE KEY-----[^]+?-----END [A-Z ]*PRIVATE KEY-----\n?/.exec(text) ?? []
    const [cert] = /-----BEGIN CERTIFICATE-----[^]+?-----END CERTIFICATE-----\n?/.exec(text) ?? []
    if (!key || !cert) return undefined
    const isFresh = Date.parse(new X509Certificate(cert).validTo) > Date.now() + DAY_MS
    return isFresh ? describe(key, cert) : undefined
  } catch {
    // There is none yet, or it is damaged: then clients have to pair again.
    return undefined
  }
}

function describe(key: string, cert: string): Certificate {
  const fingerprint = new X509Certificate(cert).fingerprint256.replaceAll(':', '').toLowerCase()
  return { key, cert, fingerprint }
}
