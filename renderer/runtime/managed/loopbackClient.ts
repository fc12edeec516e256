import { RemoteRequestError } from '../client/errors.ts'
import { RemoteHostClient } from '../client/remoteHostClient.ts'
import { remoteHttpBridgeFetch } from '../httpBridge/remoteHttpBridgeFetch.ts'
import type { ManagedLoopbackSession } from './ManagedLoopbackSession.ts'

/** Creates a client that shares the session's current tokens. */
export function createLoopbackHostClient(
  endpoint: string,
  session: ManagedLoopbackSession,
): RemoteHostClient {
  return new RemoteHostClient(endpoint, session.getAccessToken(), remoteHttpBridgeFetch, {
    tokenLifecycle: {
      accessToken: session.getAccessToken,
      refreshToken: session.getRefreshToken,
      onTokensRefreshed: (tokens) => session.applyTokens(tokens),
      onUnauthorized: () => session.noteBearerRefused(),
    },
  })
}

/**
 * Renews the session's tokens. Returns false if that isn't possible, so that the session has to pair again.
 */
export async function renewLoopbackSession(
  endpoint: string,
  session: ManagedLoopbackSession,
): Promise<boolean> {
  try {
    return (await createLoopbackHostClient(endpoint, session).refreshTokens()) !== null
  } catch (error) {
    if (error instanceof RemoteRequestError && [401, 403].includes(error.status)) return false
    throw error
  }
}
