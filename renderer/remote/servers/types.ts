import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { HostCapabilities } from '../../contracts/records/hosts/hostCapabilities.ts'
import type { HostUpdateState } from '../../contracts/records/hosts/hostUpdate.ts'
import type { Project, Workspace } from '../../contracts/records/projects/project.ts'
import type { ProjectCommand, ProjectCommandResult } from '../../contracts/records/projects/projectCommand.ts'
import type { SshConnection } from '../../contracts/records/hosts/sshConnection.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadCommand } from '../../contracts/records/threads/threadCommand.ts'
import type { ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import type { Scope } from '../../contracts/wire/scopes.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import type { CommandOptions } from '../../runtime/client/threads.ts'
import type { ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import type { ToolImageRef } from '../../contracts/images/refs.ts'
import type { EnvironmentParentRef } from '../../runtime/managed/authority.ts'

/** How a host is reached: directly, through a tunnel that this desktop opens, or through another host. */
export type RemoteTransport =
  | { kind: 'direct' }
  | { kind: 'ssh'; connection: SshConnection }
  | {
      kind: 'environment'
      environmentId: string
      parent?: EnvironmentParentRef | undefined
      childDesktopId?: string
    }

/** A host that this client is paired with. Everything kept for it stands under its `remoteServerConnectionKey`. */
export interface RemoteServer {
  /** Absent on pairings taken over from the former product. */
  connectionId?: string
  desktopId: string
  /** Recent histories of the host are cached under it, so that a new pairing starts with none. */
  recentHistoryCacheId?: string
  /** What this client calls the host. The user may have renamed it: then `remoteLabel` says something else. */
  label: string
  remoteLabel?: string
  endpoint: string
  /** Empty while there is none. Never stored with the record: see `vault/`. */
  accessToken: string
  scopes: readonly Scope[]
  appVersion?: string
  platform?: 'win32' | 'darwin' | 'linux'
  hostMode?: string
  /** Without one the host is reached directly. */
  transport?: RemoteTransport
  /** The certificate that the host must show. */
  certFingerprint?: string
  /** The host's public key, which it has proved to have. Other machines may report the same `desktopId`. */
  hostKey?: string
  /** Tells the host from copies of its data, which have the same key. */
  hostPlace?: string
  browserForwardAvailable?: boolean
  memoryCatalogAvailable?: boolean
  hostCapabilities?: HostCapabilities
  /** The host no longer knows this device. Nothing of what it showed is kept here, and only a new pairing helps. */
  isRefused?: boolean
}

export type RemoteServerStatus =
  | 'connecting'
  | 'online'
  /** Out of reach; it is tried again by itself. */
  | 'offline'
  /** Trying again alone won't help: the session expired, or the host speaks another version. */
  | 'error'

export interface RemoteAgentStatuses {
  /** The host's native agents, whatever its platform. */
  windows: AgentStatus[]
  wsl: AgentStatus[]
  detecting?: boolean
}

/** What is known of a host right now. Its rows have the host's own ids. */
export interface RemoteServerRuntime {
  status: RemoteServerStatus
  /** For the user: why the host is offline or in error. */
  message?: string
  /** As the host last listed them. What is shown stands in the application store, which hears of news first. */
  projects: readonly Project[]
  threads: readonly Thread[]
  agentStatuses?: RemoteAgentStatuses
}

/** A record for each connection key. */
export type ByConnection<T> = Readonly<Record<string, T>>
/** For each connection key, a record by the host's project ids. */
export type ByHostProject<T> = ByConnection<Readonly<Record<string, T>>>

/** What outlives a reload. All windows of the page's origin share it. */
export interface StoredServersState {
  /** In the order of pairing. */
  servers: readonly RemoteServer[]
  /** Projects of a host that this client doesn't show. */
  excludedProjectIds: ByConnection<readonly string[]>
  /** The workspace in which a host's project is shown here; null for none. */
  projectWorkspaceIds: ByHostProject<string | null>
  /** Where the user chose the workspace. */
  explicitProjectWorkspaceIds: ByHostProject<true>
  /** By the composite id of a thread of a host's home project. */
  homeThreadWorkspaceIds: Readonly<Record<string, string>>
  hostWorkspaces: ByConnection<readonly Workspace[]>
  /** What this client calls a host's projects. */
  projectNameOverrides: ByHostProject<string>
  /** Shown while the host was not reached yet. */
  lastKnownProjects: ByConnection<readonly Project[]>
}

/** The thread of a host that is open although its row may not be here. */
export interface OpenRemoteThread {
  /** The connection key. */
  desktopId: string
  threadId: string
  thread: Thread
}

export interface LiveServersState {
  runtime: ByConnection<RemoteServerRuntime>
  hostUpdates: ByConnection<HostUpdateState>
  /** The version that a host restarts into. Reconnects leave it alone meanwhile. */
  hostUpdateRestarts: ByConnection<string>
  openThread: OpenRemoteThread | null
  /** The browser client's host, as the user chose it on this page. */
  chosenDesktopId: string | null
  clientFactory: ClientFactory
  socketFactory: SocketFactory
}

export type ClientFactory = (endpoint: string, accessToken?: string) => RemoteHostClient
export type SocketFactory = (url: string) => Promise<WebSocket>

export interface PairingRequest {
  endpoint: string
  /** A whole pairing link, or its credential alone. */
  token: string
}

export type RefreshOptions = { includeAgentStatuses?: boolean }
export type ProjectCommandOptions = CommandOptions

/** Unless it says otherwise, `key` is a connection key. */
export interface RemoteServersActions {
  /** Reads what is stored. Callers that come while it runs share one read. */
  rehydrate: () => Promise<void>

  pairServer: (request: PairingRequest) => Promise<RemoteServer>
  pairSshServer: (connection: SshConnection) => Promise<RemoteServer>
  ensureStandaloneOwner: (attach: unknown) => Promise<RemoteServer>
  renameServer: (key: string, label: string) => void
  /** Rejects while environments depend on the host, unless they may go too. */
  removeServer: (key: string, options?: { cascadeEnvironments?: boolean }) => Promise<void>
  listEnvironmentDependents: (key: string) => RemoteServer[]

  connectAll: (options?: { forceTransportReconnect?: boolean }) => Promise<void>
  verifyConnections: () => Promise<void>
  reconnectServer: (key: string, options?: { wakesEnvironment?: boolean }) => Promise<void>
  refreshServer: (key: string, options?: RefreshOptions) => Promise<void>
  /** Requests that come close together are served by one refresh. */
  scheduleServerRefresh: (key: string, options?: RefreshOptions) => void

  getHostUpdateState: (key: string) => Promise<HostUpdateState>
  checkHostUpdate: (key: string) => Promise<HostUpdateState>
  installHostUpdate: (key: string) => Promise<void>

  openRemoteThread: (
    key: string,
    hostThreadId: string,
    options?: { focus?: boolean; quiet?: boolean; signal?: AbortSignal },
  ) => Promise<boolean>
  closeRemoteThread: () => void
  loadAgentSlashCommands: (key: string, agentKind: string) => Promise<void>

  /** Runs work with a host's client. What comes of it shows in the host's status. */
  withClient: <Result>(key: string, work: (client: RemoteHostClient) => Promise<Result>) => Promise<Result>
  sendThreadCommand: (key: string, command: ThreadCommand, options?: CommandOptions) => Promise<void>
  runProjectCommand: (
    key: string,
    command: ProjectCommand,
    options?: ProjectCommandOptions,
  ) => Promise<ProjectCommandResult>
  setRemoteProjectSynced: (key: string, hostProjectId: string, isSynced: boolean) => void
  clearProjectNameOverride: (key: string, hostProjectId: string) => void
  /** An empty path stands for the host's home folder. */
  browseHostDirectory: (key: string, path: string) => Promise<ProcedureResult<'browseHostDirectory'>>

  /** Answer where the host stored the files. */
  saveClipboardImage: (
    key: string,
    image: { threadId: string; extension: string; data: Uint8Array<ArrayBuffer> },
  ) => Promise<string>
  pickAndUploadFiles: (key: string, threadId: string) => Promise<string[]>

  /** URLs are empty while there is nothing to show. */
  localImageUrl: (key: string, hostPath: string) => string
  imageRefUrl: (key: string, ref: ToolImageRef) => string
  imageReadinessFor: (key: string) => ImageReadiness | undefined

  setClientFactory: (factory: ClientFactory) => void
  setSocketFactory: (factory: SocketFactory) => void
}

export type RemoteServersState = StoredServersState & LiveServersState
