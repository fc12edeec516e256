import type {
  OAuthDiscoveryState,
  StoredOAuthClientInformation,
  StoredOAuthTokens,
} from '@modelcontextprotocol/client'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import { withoutKey } from '../../../renderer/contracts/settings/collections.ts'
import type { SecretStore } from '../../secrets/secretStore.ts'

/** A login belongs to a server and, if named, one of several accounts there. */
export type SignInTarget = { url: string; account?: string | undefined }

export type StoredSignIn = {
  tokens: StoredOAuthTokens
  /** In milliseconds since the epoch, if the service reports it. */
  expiresAt?: number | undefined
  client: StoredOAuthClientInformation
  /**
   * The address to which the service redirects the browser after the login. Our client is registered for this
   * address only.
   */
  redirectUrl: string
  discovery?: OAuthDiscoveryState | undefined
}

const SCOPE = 'mcp-sign-ins'

/**
 * The key contains the server's exact address. After a change of the address, the user has to log in again,
 * and no other server gets the old token.
 */
export const signInKey = ({ url, account }: SignInTarget) =>
  JSON.stringify(account === undefined ? [url] : [url, account])

export function readSignIn(secrets: SecretStore, target: SignInTarget): StoredSignIn | undefined {
  const stored = secrets.read(SCOPE)[signInKey(target)]
  return stored === undefined ? undefined : (parseJson(stored) as StoredSignIn)
}

/** Whether the login has expired and can't be renewed. */
export const hasEnded = ({ tokens, expiresAt = Infinity }: StoredSignIn) =>
  !tokens.refresh_token && expiresAt < Date.now()

export function writeSignIn(
  secrets: SecretStore,
  target: SignInTarget,
  signIn: StoredSignIn | undefined,
): void {
  const others = withoutKey(secrets.read(SCOPE), signInKey(target))
  secrets.replace(SCOPE, signIn ? { ...others, [signInKey(target)]: JSON.stringify(signIn) } : others)
}

/** Returns the addresses that have a login without a named account. */
export function signedInUrls(secrets: SecretStore): string[] {
  return Object.keys(secrets.read(SCOPE)).flatMap((key) => {
    const [url, account] = parseJson(key) as string[]
    return url !== undefined && account === undefined ? [url] : []
  })
}
