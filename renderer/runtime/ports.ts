import type { Project } from '../contracts/records/projects/project.ts'
import type { Thread } from '../contracts/records/threads/thread.ts'
import type { RemoteHostClient } from './client/remoteHostClient.ts'
import type { RemoteRouteHost } from './routing/routeHost.ts'

/*
 * Functions that this folder needs from other folders. It can't import them, because those folders import
 * this one. The start-up code provides the functions with `fillRuntimePorts`. They are only read when they
 * are needed, so the order of the calls doesn't matter.
 */

export interface RuntimePorts {
  /** Finds the paired host that owns a thread or project. Null until the start-up code has provided it. */
  routeHost: RemoteRouteHost | null
  /** If set, all host clients and event sockets have to be created by this policy. */
  transportPolicy: RemoteTransportPolicy | null
  /** Returns the connection of the host that owns a thread or project. */
  hostAdapterOfRecord: (record: Project | Thread) => RecordHost | undefined
  /** Stores files for a host on another machine in the browser until they are sent. */
  browserFiles: BrowserFiles | null
}

export interface RecordHost {
  runsOnThisMachine: boolean
  connectionKey?: string
}

export interface BrowserFiles {
  pickFiles: (options?: { filters?: readonly { extensions: readonly string[] }[] }) => Promise<string[]>
  importFiles: (files: readonly File[]) => Promise<string[]>
  /**
   * Keeps an attachment in the browser until its message is sent. `saved` rejects if it couldn't be stored.
   */
  stageClientDraftAsset: (blob: Blob, name: string) => { path: string; saved: Promise<unknown> }
  clientDraftPersistenceError: (cause: unknown) => Error
}

/** Restricts a page to authorized hosts. The side panel of the browser extension uses one. */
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
