import type {
  OAuthDiscoveryState,
  StoredOAuthClientInformation,
  StoredOAuthTokens,
} from '@modelcontextprotocol/client'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import { withoutKey } from '../../../renderer/contracts/settings/collections.ts'
import type { SecretStore } from '../../secrets/secretStore.ts'

/** Where a sign-in leads: to a server, under one of several accounts if it has a name. */
export type SignInTarget = { url: string; account?: string | undefined }

export type StoredSignIn = {
  tokens: StoredOAuthTokens
  /** In milliseconds since the epoch, from services that say. */
  expiresAt?: number | undefined
  client: StoredOAuthClientInformation
  /** The client is registered with this address, and with no other. */
  redirectUrl: string
  discovery?: OAuthDiscoveryState | undefined
}

const SCOPE = 'mcp-sign-ins'

/** By the exact address: whoever edits a server's address signs in anew, and no other server gets the old token. */
export const signInKey = ({ url, account }: SignInTarget) =>
  JSON.stringify(account === undefined ? [url] : [url, account])

export function readSignIn(secrets: SecretStore, target: SignInTarget): StoredSignIn | undefined {
  const stored = secrets.read(SCOPE)[signInKey(target)]
  return stored === undefined ? undefined : (parseJson(stored) as StoredSignIn)
}

/** Nothing can renew it any more. */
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

/** The addresses with a sign-in of their own, accounts aside. */
export function signedInUrls(secrets: SecretStore): string[] {
  return Object.keys(secrets.read(SCOPE)).flatMap((key) => {
    const [url, account] = parseJson(key) as string[]
    return url !== undefined && account === undefined ? [url] : []
  })
}
