import type { Project } from '../contracts/records/projects/project.ts'
import type { Thread } from '../contracts/records/threads/thread.ts'
import type { RemoteHostClient } from './client/remoteHostClient.ts'
import type { RemoteRouteHost } from './routing/routeHost.ts'

/*
 * What this folder needs of folders above it. It must not import them: they all stand on it. Start-up fills
 * these with `fillRuntimePorts`; each is read when it is needed, so the order does not matter.
 */

export interface RuntimePorts {
  /** Finds the paired host that owns a row; none while no host is paired. */
  routeHost: RemoteRouteHost | null
  /** When set, every host client and event socket must be made by it. */
  transportPolicy: RemoteTransportPolicy | null
  /** The connection of the host that holds a row. */
  hostAdapterOfRecord: (record: Project | Thread) => RecordHost | undefined
  /** Files for a host on another machine, kept by the browser until they are sent. */
  browserFiles: BrowserFiles | null
}

export interface RecordHost {
  runsOnThisMachine: boolean
  connectionKey?: string
}

export interface BrowserFiles {
  pickFiles: (options?: { filters?: readonly { extensions: readonly string[] }[] }) => Promise<string[]>
  importFiles: (files: readonly File[]) => Promise<string[]>
  /** `saved` fails when the browser could not keep the file. */
  stageClientDraftAsset: (blob: Blob, name: string) => { path: string; saved: Promise<unknown> }
  clientDraftPersistenceError: (cause: unknown) => Error
}

/** Limits a page to hosts that somebody vouches for, such as the side panel of a browser extension. */
export interface RemoteTransportPolicy {
  client: (endpoint: string, accessToken?: string) => RemoteHostClient
  socket: (url: string) => Promise<WebSocket>
  isAuthorized: (endpoint: string, accessToken: string) => boolean
  isCurrent: () => Promise<boolean>
  retire: () => void
  onRetire: (listener: () => void) => () => void
}

export const ports: RuntimePorts = {
  routeHost: null,
  transportPolicy: null,
  hostAdapterOfRecord: () => undefined,
  browserFiles: null,
}

export function fillRuntimePorts(filled: Partial<RuntimePorts>): void {
  Object.assign(ports, filled)
}
