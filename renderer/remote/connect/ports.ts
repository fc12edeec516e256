import { notBuiltPort } from '../../contracts/notBuilt.ts'
import type { RemoteServer } from '../servers/types.ts'

/*
 * What the connection to a host hands on to folders above. Start-up fills these;
 * a missing one means that nobody here has a use for it.
 */

export interface ConnectPorts {
  /** Where an environment is reached through its parent host; nothing while that is not connected. */
  environmentEndpoint: (server: RemoteServer) => string | undefined
}

export const ports: ConnectPorts = {
  environmentEndpoint: notBuiltPort('managed environments', () => undefined),
}

export function fillConnectPorts(filled: Partial<ConnectPorts>): void {
  Object.assign(ports, filled)
}
