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
  /** Data of an earlier login. A new login reuses none of it except the registered client. */
  known: Partial<StoredSignIn>
  save(signIn: StoredSignIn): void
  /** Called when the service no longer accepts the stored login. */
  refused?: () => void
  /** Undefined while a token is renewed in the background, when no user is there to log in. */
  interactive?: { state: string; open(authorizationUrl: string): void }
}

/** Provides and stores data for the MCP library while it logs in to one server. */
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
    // This empty logger turns off the MCP library's warnings. They can contain the addresses of the user's
    // servers, which don't belong in the log.
    sdkLogger: {},
    ...(interactive && { state: () => interactive.state }),
    clientInformation: () => client,
    saveClientInformation: (saved) => void (client = saved),
    tokens: () => tokens,
    saveTokens(saved) {
      // A renewed token may come without a new refresh token. Keep the old one then.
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
