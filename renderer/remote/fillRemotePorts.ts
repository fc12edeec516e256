import { fillRuntimePorts } from '../runtime/ports.ts'
import { fillThreadPorts } from '../threads/ports.ts'
import { hostAdapterFor } from './adapters/hostAdapterFor.ts'
import { browserFiles } from './browserClient/files.ts'
import { environmentSessions } from './clients/environmentClients.ts'
import { environmentSessionFor } from './environments/sessions.ts'
import { remoteThreadPorts } from '../threads/history/remote/remoteThreadPorts.ts'
import { remoteRouteHost } from './servers/routeHost.ts'

/** Provides the functions for paired hosts that `runtime` and `threads` need, but can't import from here. */
export function fillRemotePorts(): void {
  environmentSessions.sessionFor = environmentSessionFor
  fillRuntimePorts({
    routeHost: remoteRouteHost,
    hostAdapterOfRecord: hostAdapterFor,
    browserFiles,
  })
  fillThreadPorts({
    ...remoteThreadPorts,
    owningHostAdapter: hostAdapterFor,
    hostSessionOf: hostAdapterFor,
  })
}
