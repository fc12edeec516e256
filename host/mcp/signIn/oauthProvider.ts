import {
  UnauthorizedError,
  type OAuthClientProvider,
  type OAuthDiscoveryState,
  type StoredOAuthClientInformation,
} from '@modelcontextprotocol/client'
import type { StoredSignIn } from './storedSignIns.ts'

type Options = {
  appVersion: string
  redirectUrl: string
  /** What there is so far. A sign-in that begins anew brings at most the client that is registered. */
  known: Partial<StoredSignIn>
  save(signIn: StoredSignIn): void
  /** The service takes what is stored no longer. */
  refused?: () => void
  /** Without these, nobody is there to sign in. */
  interactive?: { state: string; open(authorizationUrl: string): void }
}

/** What the protocol's library asks and stores while it signs in to one server. */
export function createOauthProvider({
  appVersion,
  redirectUrl,
  known,
  save,
  refused,
  interactive,
}: Options): OAuthClientProvider {
  let client: StoredOAuthClientInformation | undefined = known.client
  let discovery: OAuthDiscoveryState | undefined = known.discovery
  let { tokens } = known
  let verifier = ''
  return {
    redirectUrl,
    clientMetadata: {
      client_name: 'Quorvane',
      redirect_uris: [redirectUrl],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
      software_id: 'quorvane',
      software_version: appVersion,
    },
    // Its warnings would bring addresses into the log.
    sdkLogger: {},
    ...(interactive && { state: () => interactive.state }),
    clientInformation: () => client,
    saveClientInformation: (saved) => void (client = saved),
    tokens: () => tokens,
    saveTokens(saved) {
      // A renewed token may come without a new key to the next one.
      tokens = { ...(tokens?.refresh_token && { refresh_token: tokens.refresh_token }), ...saved }
      const expiresAt = saved.expires_in === undefined ? undefined : Date.now() + saved.expires_in * 1000
      save({ tokens, expiresAt, client: client!, redirectUrl, discovery })
    },
    redirectToAuthorization(url) {
      if (!interactive) throw new UnauthorizedError()
      interactive.open(url.href)
    },
    saveCodeVerifier: (saved) => void (verifier = saved),
    codeVerifier: () => verifier,
    discoveryState: () => discovery,
    saveDiscoveryState: (state) => void (discovery = state),
    invalidateCredentials(what) {
      if (what === 'all' || what === 'client') client = undefined
      if (what === 'all' || what === 'tokens') {
        tokens = undefined
        refused?.()
      }
      if (what === 'all' || what === 'discovery') discovery = undefined
    },
  }
}
