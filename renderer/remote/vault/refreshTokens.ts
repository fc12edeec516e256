import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { connectionSubject, formerEnvironmentKey, subjectKey, type TokenSubject } from './tokenSubject.ts'
import { vault } from './vaultCipher.ts'
import { noteRefreshSlot, readVaultText, readVaultTokens, writeRefreshTokenToVault } from './vaultTokens.ts'

/** The refresh tokens that this window uses. If the vault can't be used, they exist only here. */
const refreshTokens = new Map<string, string>()

export function refreshTokenForSubject(subject: TokenSubject): string | undefined {
  return refreshTokens.get(subjectKey(subject))
}
export function rememberRefreshToken(subject: TokenSubject, token: string): void {
  refreshTokens.set(subjectKey(subject), token)
}
export function forgetRefreshToken(subject: TokenSubject): void {
  refreshTokens.delete(subjectKey(subject))
}

export function rememberConnectionRefreshToken(connectionKey: string, token: string): void {
  rememberRefreshToken(connectionSubject(connectionKey), token)
}

type ConnectionEnvironment = {
  kind: 'environment'
  parent: { kind: 'connection'; connectionId: string }
  environmentId: string
}

export interface RefreshTokensToLoad {
  subjects: readonly TokenSubject[]
  /**
   * Machines behind another host whose tokens may still be stored under the keys of older versions. These
   * tokens are moved to the current keys.
   */
  legacyRemoteEnvironmentSubjects?: readonly ConnectionEnvironment[]
  /** The connection keys of hosts. No tokens are moved for the machines behind them. */
  directConnectionIds?: ReadonlySet<string>
}

/** Loads stored refresh tokens into memory, unless they are already there. */
export async function hydrateRefreshTokens({
  subjects,
  legacyRemoteEnvironmentSubjects = [],
  directConnectionIds,
}: RefreshTokensToLoad): Promise<void> {
  await Promise.all(subjects.map(hydrate))
  const moving = legacyRemoteEnvironmentSubjects.filter(
    ({ parent }) => !directConnectionIds?.has(parent.connectionId),
  )
  await Promise.all(moving.map(moveFormerToken))
}

async function hydrate(subject: TokenSubject): Promise<boolean> {
  if (refreshTokenForSubject(subject)) return true
  const stored = await readVaultTokens(subject)
  if (stored.status !== 'ok' || !stored.refreshToken) return false
  noteRefreshSlot(subject, stored.refreshSlot)
  rememberRefreshToken(subject, stored.refreshToken)
  return true
}

async function moveFormerToken(subject: ConnectionEnvironment): Promise<void> {
  const formerKey = formerEnvironmentKey(subject.parent.connectionId, subject.environmentId)
  if (!(await hydrate(subject))) {
    const token = await readVaultText(formerKey)
    if (!token || !(await writeRefreshTokenToVault(subject, token))) return
    rememberRefreshToken(subject, token)
  }
  // The token is now stored under its new key, so delete the old record. If that fails, the next start tries
  // again.
  ignoreFailure(vault.request('readwrite', 'write', (store) => store.delete(formerKey)))
}
