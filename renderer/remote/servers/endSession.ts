import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { EnvironmentSessionClient } from '../environments/EnvironmentSessionClient.ts'
import { parentAuthorityFor } from '../environments/parentAuthority.ts'
import { remoteServers } from './state.ts'
import type { RemoteServer } from './types.ts'

/**
 * Takes this device off the host's list of those that can reach it. Never rejects: a host of an earlier version doesn't
 * know of this, and one out of reach doesn't hear it.
 */
export async function endSession(server: RemoteServer): Promise<void> {
  await passingClient(server)
    ?.endSession()
    .catch(() => undefined)
}

/** One that keeps nothing, and takes a refusal for no news: the host is forgotten already. */
function passingClient(server: RemoteServer): RemoteHostClient | undefined {
  const { endpoint, accessToken, certFingerprint, transport } = server
  if (transport?.kind === 'environment') {
    const { parent, environmentId } = transport
    const authority = parent && parentAuthorityFor(parent, environmentId)
    return authority && new EnvironmentSessionClient(endpoint, accessToken, authority)
  }
  const client = remoteServers.getState().clientFactory(endpoint, accessToken)
  client.setCertFingerprintPin(certFingerprint)
  return client
}
