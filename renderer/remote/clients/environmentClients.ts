import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import type { ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import type { RemoteServer } from '../servers/types.ts'

/** A session with an environment. Requests need its credentials and those of its parent host. */
export interface EnvironmentSession {
  client: RemoteHostClient
  images: ImageReadiness
}

/** Set by the module that connects to environments. Until then, they can't be reached. */
export const environmentSessions: {
  sessionFor: (server: RemoteServer) => EnvironmentSession | undefined
} = { sessionFor: () => undefined }
