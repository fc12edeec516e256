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

/** A session with a host, as the vault sees it. */
export interface TokenOwner {
  subject: TokenSubject
  /** The connection whose access token is stored along with the refresh token. */
  bearerConnectionKey?: string
  /** False once the host was paired anew or removed, or another session took this one's place. */
  isCurrent: () => boolean
  /** Whether tokens that another window stored belong to this very host. */
  canAdopt: () => boolean
  current: () => SessionTokens
  /** `isDurable`: the tokens are known to be in the vault. */
  apply: (tokens: SessionTokens, isDurable: boolean) => void
}

/** The stored tokens of a host can't be read, or belong to another address by now. */
export class TokenVaultError extends Error {
  override name = 'TokenVaultError'

  constructor() {
    super(t("The tokens saved in this browser can't be used. Reload the page, or pair with the host again."))
  }
}

const RETRY_DELAYS_MS = [250, 1000, 3000]

/**
 * Uses refreshed tokens at once and stores them. Never rejects: the session goes on with what the host gave, whatever
 * happens to the stored copy.
 */
export async function persistRefreshedTokens(
  owner: TokenOwner,
  refreshed: { accessToken: string; refreshToken?: string },
): Promise<void> {
  if (!owner.isCurrent()) return
  const { subject, bearerConnectionKey } = owner
  const expected = knownRefreshSlot(subject)
  // A host that names no new refresh token goes on taking the old one.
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
  // Another window's tokens that can't be taken over are found again at the next refresh.
  else if (result === 'conflict') await adoptVaultTokens(owner).catch(() => undefined)
  // The host may have retired the stored token: rather none than that one.
  else if (result === 'failed') await commit(undefined)
}

/** Takes over the tokens that another window stored since this one looked last. */
export async function adoptVaultTokens(owner: TokenOwner): Promise<void> {
  if (!owner.isCurrent()) return
  const { subject } = owner
  await awaitSubjectWrites(subject)
  const stored = await readVaultTokens(subject, owner.bearerConnectionKey)
  if (stored.status === 'unavailable') return
  if (stored.status === 'failed') throw new TokenVaultError()
  if (!owner.isCurrent()) return
  const { accessToken, refreshToken, refreshSlot } = stored
  // An empty vault is no reason to sign this window out.
  const isOther = refreshToken !== undefined && refreshToken !== owner.current().refreshToken
  if (isOther && !isKnownSlot(subject, refreshSlot)) {
    if (!owner.canAdopt()) throw new TokenVaultError()
    owner.apply({ accessToken, refreshToken }, true)
  }
  noteRefreshSlot(subject, refreshSlot)
}

/**
 * Runs a token refresh while no other window refreshes the same tokens. A host may take each refresh token only once,
 * so what another window got meanwhile is taken over first; the refresh then finds that it has nothing left to do.
 */
export function runTokenRefreshExclusive<Result>(
  owner: TokenOwner,
  refresh: () => Promise<Result>,
): Promise<Result> {
  return withNamedLock(`quorvane-token-refresh:${subjectKey(owner.subject)}`, async () => {
    // Without the stored tokens, our own may still be good.
    await adoptVaultTokens(owner).catch(() => undefined)
    return refresh()
  })
}

/** The host refused the refresh token. Another window may hold a newer one, which then stays in the vault. */
export function dropRefusedRefreshToken(subject: TokenSubject): void {
  const expected = knownRefreshSlot(subject)
  // A refused token that stays is refused again.
  ignoreFailure(commitVaultTokens({ subject, expected, refreshToken: undefined, isCurrent: () => true }))
}

const restores = new Map<string, Promise<void>>()

/** One restore of a subject's tokens at a time; who comes meanwhile waits for that one. */
export function runSubjectRestore(subject: TokenSubject, restore: () => Promise<void>): Promise<void> {
  const key = subjectKey(subject)
  const running = restores.get(key)
  if (running) return running
  const run = restore().finally(() => restores.delete(key))
  restores.set(key, run)
  return run
}
