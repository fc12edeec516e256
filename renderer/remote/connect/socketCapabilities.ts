import {
  declaresCapability,
  type HostEnvironmentDescriptor,
} from '../../contracts/records/hosts/hostEnvironment.ts'
import { supportsBoundedCatalogChanges } from '../../runtime/connections/hostFlags.ts'

/** What a host offers on its event socket. */
export interface SocketCapabilities {
  boundedCatalogChanges: boolean
  /** How a broken terminal stream is taken up again. None: it is read anew. */
  cursorSyncVersion?: 1 | 2
}

export function socketCapabilitiesOf(
  host: Pick<HostEnvironmentDescriptor, 'capabilities'>,
): SocketCapabilities {
  const cursorSyncVersion = ([2, 1] as const).find((version) =>
    declaresCapability(host, 'terminalCursorSync', version),
  )
  return {
    boundedCatalogChanges: supportsBoundedCatalogChanges(host),
    ...(cursorSyncVersion && { cursorSyncVersion }),
  }
}
