import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import type { ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import type { RemoteServer } from '../servers/types.ts'

/**
 * A session with an environment, which is reached through its parent host and requires that host's
 * credentials as well.
 */
export interface EnvironmentSession {
  client: RemoteHostClient
  images: ImageReadiness
}

/**
 * Set by the module that connects to environments, which are machines behind another host. Until then, they
 * can't be reached.
 */
export const environmentSessions: {
  sessionFor: (server: RemoteServer) => EnvironmentSession | undefined
} = { sessionFor: () => undefined }
