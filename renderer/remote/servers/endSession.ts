import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { EnvironmentSessionClient } from '../environments/EnvironmentSessionClient.ts'
import { parentAuthorityFor } from '../environments/parentAuthority.ts'
import { remoteServers } from './state.ts'
import type { RemoteServer } from './types.ts'

/**
 * Makes the host remove this device from its list of paired ones. Never rejects, because the host may be
 * unreachable or too old to support this.
 */
export async function endSession(server: RemoteServer): Promise<void> {
  await passingClient(server)
    ?.endSession()
    .catch(() => undefined)
}

/**
 * Creates a client only for ending the session. It neither stores tokens nor reacts if the host refuses
 * access, because this window has already removed the host.
 */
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
