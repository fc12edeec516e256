import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import type { ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import type { RemoteServer } from '../servers/types.ts'

/** An environment is reached through its parent host, with that host's credentials besides its own. */
export interface EnvironmentSession {
  client: RemoteHostClient
  images: ImageReadiness
}

/** Filled by whoever opens environments. None: they are out of reach. */
export const environmentSessions: {
  sessionFor: (server: RemoteServer) => EnvironmentSession | undefined
} = { sessionFor: () => undefined }
