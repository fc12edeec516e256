import {
  declaresCapability,
  type HostEnvironmentDescriptor,
} from '../../contracts/records/hosts/hostEnvironment.ts'
import {
  setBoundedCatalogChanges,
  setBulkThreadRemovalSupport,
  setProjectCommandResults,
  setRuntimeHistoryNoticesSupport,
  supportsBoundedCatalogChanges,
  supportsBulkThreadRemoval,
  supportsRuntimeHistoryNotices,
} from '../../runtime/connections/hostFlags.ts'
import type { RemoteServer } from '../servers/types.ts'

type Described = Pick<
  RemoteServer,
  'appVersion' | 'browserForwardAvailable' | 'memoryCatalogAvailable' | 'platform' | 'hostMode'
>

/** Returns those fields of a host's stored record that the host itself provides. */
export function describedServer(host: HostEnvironmentDescriptor): Described {
  const { appVersion, platform, hostMode } = host
  return {
    appVersion,
    browserForwardAvailable: declaresCapability(host, 'browserForward'),
    memoryCatalogAvailable: declaresCapability(host, 'memoryCatalog'),
    ...(isKnownPlatform(platform) && { platform }),
    ...(hostMode !== undefined && { hostMode }),
  }
}

/** Stores the host's capabilities for code that can't wait for its description. */
export function noteHostFlags(connectionKey: string, host: HostEnvironmentDescriptor): void {
  setRuntimeHistoryNoticesSupport(connectionKey, supportsRuntimeHistoryNotices(host))
  setBoundedCatalogChanges(connectionKey, supportsBoundedCatalogChanges(host))
  setBulkThreadRemovalSupport(connectionKey, supportsBulkThreadRemoval(host))
  setProjectCommandResults(connectionKey, declaresCapability(host, 'projectCommandResults'))
}

function isKnownPlatform(platform: string | undefined): platform is NonNullable<RemoteServer['platform']> {
  return platform === 'win32' || platform === 'darwin' || platform === 'linux'
}

/** The capabilities that affect a host's event socket. */
export interface SocketCapabilities {
  boundedCatalogChanges: boolean
  /**
   * The version of the protocol for watching terminals. Undefined if the host doesn't number their output, so
   * that gaps in it can't be detected.
   */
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
