import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'
import { accessTokenKey, subjectKey, type TokenSubject } from './tokenSubject.ts'
import type { VaultRecord } from './tokenVault.ts'
import {
  decryptRecord,
  encryptRecord,
  isEncrypted,
  isVaultUsable,
  vault,
  VAULT_KEY_RECORD,
} from './vaultCipher.ts'

/*
 * All windows of a browser profile share the vault, and a host may replace a refresh token each time it is
 * used. So a window only replaces the record that it last read. If another window has replaced that record
 * first, this window uses the other one's tokens instead.
 */

/**
 * Identifies a version of a stored refresh token. Each write creates a new one. Null if no token is stored.
 */
export type RefreshSlot = string | null

export type VaultTokens =
  | {
      status: 'ok'
      refreshToken: string | undefined
      accessToken: string | undefined
      refreshSlot: RefreshSlot
    }
  | { status: 'unavailable' }
  | { status: 'failed' }

export interface VaultCommit {
  subject: TokenSubject
  /** The version of the token that the writer last read or wrote. */
  expected: RefreshSlot
  /** If undefined, the stored token is deleted. */
  refreshToken: string | undefined
  bearer?: { connectionKey: string; accessToken: string }
  isCurrent: () => boolean
  /** Set for a new pairing, which makes all pending writes obsolete. */
  supersedePendingWrites?: boolean
}
export type VaultCommitResult = 'committed' | 'conflict' | 'unavailable' | 'failed'

interface SubjectWrites {
  /** Settles when no write is pending. Never rejects. */
  pending: Promise<unknown>
  /** Incremented by a new pairing, to drop the writes that were queued before it. */
  epoch: number
  /** The version of the token that this window last read or wrote, and which its next write expects. */
  slot: RefreshSlot
  knownSlots: Set<RefreshSlot>
  needsRestore: boolean
}

const writesBySubject = new Map<string, SubjectWrites>()

/** Returns the text of a record, or undefined if it doesn't exist or can't be read. */
export async function readVaultText(key: string): Promise<string | undefined> {
  if (!isVaultUsable()) return undefined
  try {
    const record = (await vault.request('readonly', 'read', (store) => store.get(key))) as
      | VaultRecord
      | undefined
    return isEncrypted(record) ? await decryptRecord(record) : undefined
  } catch (error) {
    captureRendererException(error, { featureArea: 'token-vault' })
    return undefined
  }
}

/** Reads the refresh token of a host and, if requested, a connection's access token. Never rejects. */
export async function readVaultTokens(
  subject: TokenSubject,
  bearerConnectionKey?: string,
): Promise<VaultTokens> {
  if (!isVaultUsable()) return { status: 'unavailable' }
  const writes = writesOf(subject)
  try {
    const keys = [VAULT_KEY_RECORD, subjectKey(subject)]
    if (bearerConnectionKey) keys.push(accessTokenKey(bearerConnectionKey))
    const [key, refresh, access] = await readRecords(keys)
    if (!key?.cryptoKey) return { status: 'unavailable' }
    const refreshToken = isEncrypted(refresh) ? await decryptRecord(refresh) : undefined
    const accessToken = isEncrypted(access) ? await decryptRecord(access) : undefined
    writes.needsRestore = false
    return { status: 'ok', refreshToken, accessToken, refreshSlot: slotOf(refresh) }
  } catch {
    writes.needsRestore = true
    return { status: 'failed' }
  }
}

/**
 * Reads only the version of the stored token, for code that replaces the token without needing the old one.
 * Never rejects.
 */
export async function readRefreshSlot(
  subject: TokenSubject,
): Promise<{ status: 'ok'; refreshSlot: RefreshSlot } | { status: 'unavailable' } | { status: 'failed' }> {
  if (!isVaultUsable()) return { status: 'unavailable' }
  try {
    const [record] = await readRecords([subjectKey(subject)])
    return { status: 'ok', refreshSlot: slotOf(record) }
  } catch {
    return { status: 'failed' }
  }
}

/** Writes the tokens of a host if the vault still contains the expected version. Never rejects. */
export function commitVaultTokens(commit: VaultCommit): Promise<VaultCommitResult> {
  const writes = writesOf(commit.subject)
  const { epoch, pending } = writes
  const run = commit.supersedePendingWrites
    ? write(commit, writes)
    : pending.then(() => (writes.epoch === epoch ? write(commit, writes) : 'conflict'))
  writes.pending = run
  return run
}

/** Deletes the refresh token of a host, even if another window wrote it. Never rejects. */
export async function deleteRefreshTokenFromVault(subject: TokenSubject): Promise<void> {
  await replaceRefreshToken(subject, undefined)
}

/** Resolves with whether the token was stored. Never rejects. */
export async function writeRefreshTokenToVault(
  subject: TokenSubject,
  refreshToken: string,
): Promise<boolean> {
  return (await replaceRefreshToken(subject, refreshToken)) === 'committed'
}

async function replaceRefreshToken(
  subject: TokenSubject,
  refreshToken: string | undefined,
): Promise<VaultCommitResult> {
  await awaitSubjectWrites(subject)
  const read = await readRefreshSlot(subject)
  if (read.status !== 'ok') return read.status
  return commitVaultTokens({ subject, expected: read.refreshSlot, refreshToken, isCurrent: () => true })
}

export async function awaitSubjectWrites(subject: TokenSubject): Promise<void> {
  await writesOf(subject).pending
}

/** Whether the tokens of a host couldn't be read the last time, so that those in memory may be outdated. */
export function subjectNeedsRestore(subject: TokenSubject): boolean {
  return writesOf(subject).needsRestore
}

/** Returns the version of the token that this window last read or wrote. */
export function knownRefreshSlot(subject: TokenSubject): RefreshSlot {
  return writesOf(subject).slot
}

/** Whether this window has already read or written this version of the token. */
export function isKnownSlot(subject: TokenSubject, slot: RefreshSlot): boolean {
  return writesOf(subject).knownSlots.has(slot)
}

/** Marks a version of the token as read, so that the next write may replace it. */
export function noteRefreshSlot(subject: TokenSubject, slot: RefreshSlot): void {
  const writes = writesOf(subject)
  writes.knownSlots.add(slot)
  writes.slot = slot
}

async function write(commit: VaultCommit, writes: SubjectWrites): Promise<VaultCommitResult> {
  const { subject, expected, refreshToken, bearer, isCurrent } = commit
  if (!isCurrent()) return 'conflict'
  if (!isVaultUsable()) return 'unavailable'
  const key = subjectKey(subject)
  try {
    const [refresh, access] = await Promise.all([
      refreshToken === undefined ? undefined : encryptRecord(key, refreshToken),
      bearer && encryptRecord(accessTokenKey(bearer.connectionKey), bearer.accessToken),
    ])
    if (!isCurrent()) return 'conflict'
    const result = await vault.transact<'committed' | 'conflict'>(
      'readwrite',
      'Unable to write the token vault.',
      isCurrent,
      (store, deliver) => {
        const read = store.get(key) as IDBRequest<VaultRecord | undefined>
        read.onsuccess = () => {
          if (!isCurrent() || slotOf(read.result) !== expected) return deliver('conflict')
          if (refresh) store.put(refresh)
          else store.delete(key)
          if (access) store.put(access)
          deliver('committed')
        }
      },
    )
    if (result === 'committed') {
      noteRefreshSlot(subject, slotOf(refresh))
      if (commit.supersedePendingWrites) writes.epoch++
    }
    return result
  } catch {
    return 'failed'
  }
}

function readRecords(keys: readonly string[]): Promise<(VaultRecord | undefined)[]> {
  return vault.transact(
    'readonly',
    'Unable to read the token vault.',
    () => true,
    (store, deliver) => {
      const records: (VaultRecord | undefined)[] = []
      for (const [index, key] of keys.entries()) {
        const read = store.get(key) as IDBRequest<VaultRecord | undefined>
        read.onsuccess = () => {
          records[index] = read.result
          // Requests of a transaction complete in order, so this is the last one.
          if (index === keys.length - 1) deliver(records)
        }
      }
    },
  )
}

function slotOf(record: VaultRecord | undefined): RefreshSlot {
  return isEncrypted(record) ? `${hex(record.iv)}:${hex(new Uint8Array(record.data))}` : null
}

function hex(bytes: Uint8Array): string {
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}

function writesOf(subject: TokenSubject): SubjectWrites {
  const key = subjectKey(subject)
  let writes = writesBySubject.get(key)
  if (!writes) {
    writes = {
      pending: Promise.resolve(),
      epoch: 0,
      slot: null,
      knownSlots: new Set(),
      needsRestore: false,
    }
    writesBySubject.set(key, writes)
  }
  return writes
}
