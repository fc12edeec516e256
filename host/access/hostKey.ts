import { createHash, createPublicKey, generateKeyPairSync, sign } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { signedIdentity } from '../../renderer/contracts/wire/signedIdentity.ts'

const KEY = /-----BEGIN PRIVATE KEY-----[^]+?-----END PRIVATE KEY-----\n?/

const pathIn = (dataDir: string) => join(dataDir, 'access', 'certificate.pem')

/**
 * The host's private key, as PEM. Clients pin its public half when they pair, and certificates are made with
 * it. It is created once and kept, also when a certificate expires.
 */
export function openHostKey(dataDir: string): string {
  const [stored] = KEY.exec(readAccessFile(dataDir)) ?? []
  if (stored && isUsable(stored)) return stored
  const { privateKey } = generateKeyPairSync('ec', {
    namedCurve: 'P-256',
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
    publicKeyEncoding: { type: 'spki', format: 'pem' },
  })
  writeAccessFile(dataDir, privateKey)
  return privateKey
}

/**
 * Returns the text of the file with the host's private key, or an empty string if there is no such file yet.
 * The file also contains the host's certificate if other devices were ever allowed to connect.
 */
export function readAccessFile(dataDir: string): string {
  try {
    return readFileSync(pathIn(dataDir), 'utf8')
  } catch {
    return ''
  }
}

export function writeAccessFile(dataDir: string, text: string): void {
  const path = pathIn(dataDir)
  mkdirSync(join(dataDir, 'access'), { recursive: true, mode: 0o700 })
  const draft = `${path}.${process.pid}`
  writeFileSync(draft, text, { mode: 0o600, flush: true })
  renameSync(draft, path)
}

export const publicKeyOf = (privateKey: string): string =>
  createPublicKey(privateKey).export({ type: 'spki', format: 'der' }).toString('base64')

/** Signs a challenge to prove the host's identity. Browsers can verify only the `ieee-p1363` encoding. */
export const proveIdentity = (privateKey: string, desktopId: string, challenge: string): string =>
  sign('sha256', Buffer.from(signedIdentity(desktopId, challenge)), {
    key: privateKey,
    dsaEncoding: 'ieee-p1363',
  }).toString('base64')

/**
 * Returns an id that differs between a data folder and its copies. Clients need it to tell a host from a copy
 * on another machine, because both have the same key. The id is made of the file's inode and the machine's
 * id.
 */
export function placeOf(dataFile: string, desktopId: string): string {
  const { ino } = statSync(dataFile, { bigint: true })
  return createHash('sha256').update(`${desktopId}\n${ino}\n${machineId()}`).digest('hex').slice(0, 16)
}

/** Returns the id of this Linux system, or an empty string on other systems. */
function machineId(): string {
  try {
    return readFileSync('/etc/machine-id', 'utf8')
  } catch {
    return ''
  }
}

function isUsable(pem: string): boolean {
  try {
    return createPublicKey(pem).asymmetricKeyType === 'ec'
  } catch {
    return false
  }
}
