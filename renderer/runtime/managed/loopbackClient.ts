import { RemoteRequestError } from '../client/errors.ts'
import { RemoteHostClient } from '../client/remoteHostClient.ts'
import { remoteHttpBridgeFetch } from '../httpBridge/remoteHttpBridgeFetch.ts'
import type { ManagedLoopbackSession } from './ManagedLoopbackSession.ts'

/** A client that always uses the session's present tokens. */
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

/** False when only pairing helps. */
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
