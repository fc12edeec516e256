import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { t } from '../../frame/text/t.ts'
import { subjectKey, type TokenSubject } from './tokenSubject.ts'
import {
  awaitSubjectWrites,
  commitVaultTokens,
  isKnownSlot,
  knownRefreshSlot,
  noteRefreshSlot,
  readVaultTokens,
} from './vaultTokens.ts'
import { withNamedLock } from './withNamedLock.ts'

export type SessionTokens = { accessToken: string | undefined; refreshToken: string | undefined }

/** A session with a host whose tokens the vault stores. */
export interface TokenOwner {
  subject: TokenSubject
  /** The connection whose access token is stored together with the refresh token. */
  bearerConnectionKey?: string
  /** Returns false if the host was removed or paired again, or if another session replaced this one. */
  isCurrent: () => boolean
  /**
   * Returns whether this session may use tokens that another window has stored. False if that window has
   * stored another address for the host.
   */
  canAdopt: () => boolean
  current: () => SessionTokens
  /** Makes the session use these tokens. `isDurable` means that they are known to be in the vault. */
  apply: (tokens: SessionTokens, isDurable: boolean) => void
}

/**
 * Thrown if the tokens of a host can't be read or stored, or if the stored ones belong to another address.
 */
export class TokenVaultError extends Error {
  override name = 'TokenVaultError'

  constructor() {
    super(t("The tokens saved in this browser can't be used. Reload the page, or pair with the host again."))
  }
}

const RETRY_DELAYS_MS = [250, 1000, 3000]

/**
 * Applies refreshed tokens immediately, and then stores them. Never rejects: the session continues with the
 * new tokens even if storing them fails.
 */
export async function persistRefreshedTokens(
  owner: TokenOwner,
  refreshed: { accessToken: string; refreshToken?: string },
): Promise<void> {
  if (!owner.isCurrent()) return
  const { subject, bearerConnectionKey } = owner
  const expected = knownRefreshSlot(subject)
  // If the host issued no new refresh token, the old one stays valid.
  const refreshToken = refreshed.refreshToken ?? owner.current().refreshToken
  const tokens: SessionTokens = { accessToken: refreshed.accessToken, refreshToken }
  owner.apply(tokens, false)
  const isWanted = () => owner.isCurrent() && owner.current().refreshToken === refreshToken
  const commit = (stored: string | undefined) =>
    commitVaultTokens({
      subject,
      expected,
      refreshToken: stored,
      isCurrent: isWanted,
      ...(bearerConnectionKey && {
        bearer: { connectionKey: bearerConnectionKey, accessToken: refreshed.accessToken },
      }),
    })

  let result = await commit(refreshToken)
  for (const delay of RETRY_DELAYS_MS) {
    if (result !== 'failed' || !isWanted()) break
    await new Promise((resolve) => setTimeout(resolve, delay))
    if (isWanted()) result = await commit(refreshToken)
  }
  if (!isWanted()) return
  if (result === 'committed') owner.apply(tokens, true)
  // Another window has stored other tokens in the meantime, so use those. If they can't be read now, the next
  // refresh tries again.
  else if (result === 'conflict') await adoptVaultTokens(owner).catch(() => undefined)
  // The new token couldn't be stored. Delete the old one from the vault, because the host may have revoked
  // it.
  else if (result === 'failed') await commit(undefined)
}

/** Adopts tokens that another window has stored since the last read. */
export async function adoptVaultTokens(owner: TokenOwner): Promise<void> {
  if (!owner.isCurrent()) return
  const { subject } = owner
  await awaitSubjectWrites(subject)
  const stored = await readVaultTokens(subject, owner.bearerConnectionKey)
  if (stored.status === 'unavailable') return
  if (stored.status === 'failed') throw new TokenVaultError()
  if (!owner.isCurrent()) return
  const { accessToken, refreshToken, refreshSlot } = stored
  // Keep this window's tokens if the vault is empty.
  const isOther = refreshToken !== undefined && refreshToken !== owner.current().refreshToken
  if (isOther && !isKnownSlot(subject, refreshSlot)) {
    if (!owner.canAdopt()) throw new TokenVaultError()
    owner.apply({ accessToken, refreshToken }, true)
  }
  noteRefreshSlot(subject, refreshSlot)
}

/**
 * Runs a token refresh while no other window refreshes the same tokens. If another window has just refreshed
 * them, this one first adopts the new tokens, because the old refresh token may no longer be valid. `refresh`
 * then finds that nothing is left to do.
 */
export function runTokenRefreshExclusive<Result>(
  owner: TokenOwner,
  refresh: () => Promise<Result>,
): Promise<Result> {
  return withNamedLock(`quorvane-token-refresh:${subjectKey(owner.subject)}`, async () => {
    // If the stored tokens can't be read, refresh anyway, because this window's own refresh token may still
    // be valid.
    await adoptVaultTokens(owner).catch(() => undefined)
    return refresh()
  })
}

/**
 * Deletes a refresh token that the host has rejected. If another window has stored a newer one, that is kept.
 */
export function dropRefusedRefreshToken(subject: TokenSubject): void {
  const expected = knownRefreshSlot(subject)
  // If deleting the token fails, the host rejects it again next time.
  ignoreFailure(commitVaultTokens({ subject, expected, refreshToken: undefined, isCurrent: () => true }))
}

const restores = new Map<string, Promise<void>>()

/** Restores the tokens of a host. Concurrent callers share one run. */
export function runSubjectRestore(subject: TokenSubject, restore: () => Promise<void>): Promise<void> {
  const key = subjectKey(subject)
  const running = restores.get(key)
  if (running) return running
  const run = restore().finally(() => restores.delete(key))
  restores.set(key, run)
  return run
}
